/** In bytes, on the disks that take the fewest. */
export const LONGEST_NAME = 255

/** A file's name with this end; the beginning is cut where the whole would be longer than a disk takes. */
export function fittedName(stem: string, end: string): string {
  const letters = [...stem]
  while (letters.length > 1 && Buffer.byteLength(letters.join('') + end) > LONGEST_NAME) letters.pop()
  return letters.join('') + end
}

/** The same for a path, whose folders stay as they are. */
export function fittedPath(path: string, end: string): string {
  const cut = path.lastIndexOf('/') + 1
  return path.slice(0, cut) + fittedName(path.slice(cut), end)
}
