/**
 * Takes the upper middle of a sorted copy: [4, 1, 3, 2] gives 3.
 */
export function median(times) {
  return times.toSorted((a, b) => a - b)[Math.floor(times.length / 2)]
}
