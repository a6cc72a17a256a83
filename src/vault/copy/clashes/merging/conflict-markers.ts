import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { sameBytes } from '../../../../base/file-sha256.ts'
import { statAt } from '../../../../base/files-and-folders.ts'
import { pause } from '../../../../base/pause.ts'
import { splitLines } from '../../../rules/match-lines.ts'
import type { ClashFile } from './waiting-merge.ts'

const MOST = 8 * 1024 * 1024
/** Of a file in which a merge laid the lines of all sides. */
const MARKED_MOST = 4 * MOST

/** A line that belongs to a marked block. */
const MARKER_LINE = /^(?:<{7}|\|{7}|={7}|>{7})/

/** A file's text for reading its conflict markers, one character a byte; null for one too large or with zero bytes. */
function markerText(file: string, most = MOST): string | null {
  const found = statAt(file)
  // A folder may have taken its place.
  if (!found?.isFile() || found.size > most) return null
  const bytes = readFileSync(file)
  return bytes.includes(0) ? null : bytes.toString('latin1')
}

type Block = { lines: string[]; part: 'mine' | 'base' | 'theirs'; mine: string[]; base: string[]; theirs: string[] }

/** The text with every marked block replaced by one side, or null when it has no whole block. */
export function pickMarkerSide(text: string, side: 'mine' | 'theirs'): string | null {
  const picked: string[] = []
  let block: Block | undefined
  let whole = false
  for (const line of linesOf(text)) {
    if (!block) {
      if (line.startsWith('<<<<<<<')) block = { lines: [line], part: 'mine', mine: [], base: [], theirs: [] }
      else picked.push(line)
      continue
    }
    block.lines.push(line)
    if (block.part === 'mine' && line.startsWith('|||||||')) block.part = 'base'
    else if (block.part !== 'theirs' && /^={7}\r?\n?$/.test(line)) block.part = 'theirs'
    else if (block.part === 'theirs' && line.startsWith('>>>>>>>')) {
      picked.push(...block[side])
      whole = true
      block = undefined
    } else block[block.part].push(line)
  }
  if (!whole) return null
  return [...picked, ...(block?.lines ?? [])].join('')
}

/** Whether the whole text is one marked block. */
export function wholeFileConflict(text: string): boolean {
  const lines = linesOf(text)
  return (
    lines.length > 0 &&
    lines[0]!.startsWith('<<<<<<<') &&
    lines.at(-1)!.startsWith('>>>>>>>') &&
    lines.filter(line => line.startsWith('<<<<<<<')).length === 1
  )
}

/** The lines with their ends. */
function linesOf(text: string): string[] {
  return text.match(/[^\n]*\n|[^\n]+$/g) ?? []
}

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

/** The clashing file whose marked lines another one holds, as after somebody moved or copied it. */
export async function markedIn(
  root: string,
  path: string,
  clashing: readonly ClashFile[],
): Promise<string | undefined> {
  const text = markerText(join(root, path), MARKED_MOST)
  if (!text?.includes('<<<<<<<')) return undefined
  for (const file of clashing) if (await holdsMarksOf(text, file)) return file.path
  return undefined
}

async function holdsMarksOf(text: string, { here, other }: ClashFile): Promise<boolean> {
  const own = await linesOfAll([here, other].filter(side => side !== null))
  let isMarked = false
  return hasLine(text, line => {
    const isOwn = own.has(withoutEnd(line))
    if (line.startsWith('<<<<<<<') && !isOwn) isMarked = true
    else if (line.startsWith('>>>>>>>') && !isOwn) isMarked = false
    return isMarked && isOwn && line.trim() !== ''
  })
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
