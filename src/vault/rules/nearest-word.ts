/** The candidate that a mistyped word most likely stands for; nothing when none is close. */
export function nearest(word: string, candidates: readonly string[]): string | undefined {
  const typed = word.toLowerCase()
  let best: string | undefined
  let fewest = Math.max(1, Math.floor(word.length / 3)) + 1
  for (const candidate of candidates) {
    // Texts that differ more in length than the best so far need no count.
    if (Math.abs(candidate.length - typed.length) >= fewest) continue
    const edits = editsBetween(typed, candidate.toLowerCase())
    if (edits < fewest) [best, fewest] = [candidate, edits]
  }
  return best
}

/** The question that goes behind a word that isn't known, when one like it is. */
export function didYouMean(word: string, known: readonly string[]): string {
  const suggestion = nearest(word, known)
  return suggestion === undefined ? '' : ` (did you mean "${suggestion}"?)`
}

/** How many letters must be put in, taken out, changed or swapped with their neighbour. */
function editsBetween(from: string, to: string): number {
  let before: number[] = []
  let above = Array.from({ length: to.length + 1 }, (_, at) => at)
  for (let row = 1; row <= from.length; row++) {
    const here = [row]
    for (let at = 1; at <= to.length; at++) {
      const same = from[row - 1] === to[at - 1]
      const swapped = row > 1 && at > 1 && from[row - 1] === to[at - 2] && from[row - 2] === to[at - 1]
      here[at] = Math.min(
        above[at]! + 1,
        here[at - 1]! + 1,
        above[at - 1]! + (same ? 0 : 1),
        swapped ? before[at - 2]! + 1 : Number.POSITIVE_INFINITY,
      )
    }
    ;[before, above] = [above, here]
  }
  return above[to.length]!
}
