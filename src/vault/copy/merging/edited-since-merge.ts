import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { sameBytes } from '../../../base/file-sha256.ts'
import { pause } from '../../../base/pause.ts'
import { splitLines } from '../../rules/match-lines.ts'
import type { ClashFile } from './clash-file.ts'
import { MARKED_MOST, MARKER_LINE, markerText, pickMarkerSide } from './conflict-markers.ts'

/**
 * Whether a clashing file holds text that a person wrote after the merge stopped at it, so that nobody may replace it.
 * What the engine left there is one side's bytes, or marked blocks made of lines of both sides.
 */
export async function editedSinceMerge(root: string, { path, here, other, base }: ClashFile): Promise<boolean> {
  const file = join(root, path)
  if (!existsSync(file)) return false
  const sides = [here, other, base].filter(side => side !== null)
  if (sides.some(side => sameBytes(file, side))) return false
  const known = await linesOfAll(sides)
  const marks: string[] = []
  const isNews = (line: string) => {
    if (!MARKER_LINE.test(line)) return !known.has(withoutEnd(line))
    marks.push(line)
    return false
  }
  const text = markerText(file, MARKED_MOST)
  return text === null || (await hasLine(text, isNews)) || pickMarkerSide(marks.join(''), 'mine') === null
}

/** Whether a file still holds lines that the merge marked; one such as "=======" that a side had itself is none. */
export async function holdsMarks(root: string, { path, here, other }: ClashFile): Promise<boolean> {
  const text = markerText(join(root, path), MARKED_MOST)
  if (text === null) return false
  const own = await linesOfAll([here, other].filter(side => side !== null))
  return hasLine(text, line => MARKER_LINE.test(line) && !own.has(withoutEnd(line)))
}

async function linesOfAll(files: string[]): Promise<Set<string>> {
  const known = new Set<string>()
  const note = (line: string) => !known.add(withoutEnd(line))
  for (const file of files) await hasLine(markerText(file) ?? '', note)
  return known
}

const LINES_A_LOOK = 4096

async function hasLine(text: string, test: (line: string) => boolean): Promise<boolean> {
  for (const [at, line] of splitLines(text).entries()) {
    if (at % LINES_A_LOOK === 0) await pause()
    if (test(line)) return true
  }
  return false
}

function withoutEnd(line: string): string {
  return line.replace(/\r?\n$/, '')
}
