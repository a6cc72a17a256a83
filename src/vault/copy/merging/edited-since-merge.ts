import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { sameBytes } from '../record/file-sha256.ts'
import type { ClashFile } from './clash-file.ts'
import { linesOf, MARKER_LINE, markerText, pickMarkerSide } from './conflict-markers.ts'

/**
 * Whether a clashing file holds text that a person wrote after the merge stopped at it, so that nobody may replace it.
 * What the engine left there is one side's bytes, or marked blocks made of lines of both sides.
 */
export function editedSinceMerge(root: string, { path, here, other, base }: ClashFile): boolean {
  const file = join(root, path)
  if (!existsSync(file)) return false
  const sides = [here, other, base].filter(side => side !== null)
  if (sides.some(side => sameBytes(file, side))) return false
  const text = markerText(file)
  if (text === null || pickMarkerSide(text, 'mine') === null) return true
  const known = new Set(sides.flatMap(side => lines(markerText(side) ?? '')))
  return lines(text).some(line => !MARKER_LINE.test(line) && !known.has(line))
}

/** Whether a file still holds lines that the merge marked; one such as "=======" that a side had itself is none. */
export function holdsMarks(root: string, { path, here, other }: ClashFile): boolean {
  const text = markerText(join(root, path))
  if (text === null) return false
  const own = new Set([here, other].flatMap(side => (side ? lines(markerText(side) ?? '') : [])))
  return lines(text).some(line => MARKER_LINE.test(line) && !own.has(line))
}

function lines(text: string): string[] {
  return linesOf(text).map(line => line.replace(/\r?\n$/, ''))
}
