import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { sameBytes } from '../record/file-sha256.ts'
import { sidecarOf } from './clash-status.ts'
import { linesOf, MARKER_LINE, markerText, pickMarkerSide } from './conflict-markers.ts'

/**
 * Whether a clashing file holds text that a person wrote after the merge stopped at it, so that nobody may replace it.
 * What the engine left there is one side's bytes, or marked blocks made of lines of both sides.
 */
export function editedSinceMerge(root: string, path: string, sides: (string | null)[]): boolean {
  const file = join(root, path)
  if (!existsSync(file)) return false
  const origins = [...sides, sidecarOf(root, path, 'base')].filter(side => side !== null)
  if (origins.some(side => sameBytes(file, side))) return false
  const text = markerText(file)
  if (text === null || pickMarkerSide(text, 'mine') === null) return true
  const known = new Set(origins.flatMap(side => lines(markerText(side) ?? '')))
  return lines(text).some(line => !MARKER_LINE.test(line) && !known.has(line))
}

function lines(text: string): string[] {
  return linesOf(text).map(line => line.replace(/\r?\n$/, ''))
}
