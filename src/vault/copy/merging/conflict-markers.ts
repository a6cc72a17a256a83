import { readFileSync } from 'node:fs'
import { statAt } from '../../../base/stat-at.ts'

const MOST = 8 * 1024 * 1024
/** Of a file in which a merge laid the lines of all sides. */
export const MARKED_MOST = 4 * MOST

/** A line that belongs to a marked block. */
export const MARKER_LINE = /^(?:<{7}|\|{7}|={7}|>{7})/

/** A file's text for reading its conflict markers, one character a byte; null for one too large or with zero bytes. */
export function markerText(file: string, most = MOST): string | null {
  if ((statAt(file)?.size ?? most + 1) > most) return null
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
