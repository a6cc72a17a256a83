import { createHash } from 'node:crypto'
import { EDIT_CAP, matchLines, splitLines } from './match-lines.ts'

/**
 * One block of difference between a saved text and the working text. Line numbers count from 1; a block that only adds
 * names the old line it stands before, and likewise the other way.
 */
export type ChangeBlock = {
  /** Stays the same while the working text changes elsewhere. */
  id: string
  oldStart: number
  oldLines: number
  newStart: number
  newLines: number
  /** The first lines of each side, cut short for a list. */
  removed: string[]
  added: string[]
}

/** A block's span, as half-open ranges of lines counted from 0. */
type Hunk = { oldFrom: number; oldTo: number; newFrom: number; newTo: number }

/** The change blocks between two texts; nothing when the texts are more than `cap` edits apart. */
export async function blocksOf(
  oldText: string,
  newText: string,
  preview = 3,
  cap = EDIT_CAP,
): Promise<{ blocks: ChangeBlock[]; hunks: Hunk[] } | undefined> {
  const oldLines = splitLines(oldText)
  const newLines = splitLines(newText)
  const hunks = await hunksBetween(oldLines, newLines, cap)
  return hunks && { hunks, blocks: hunks.map(hunk => blockOf(hunk, oldLines, newLines, preview)) }
}

async function hunksBetween(
  oldLines: readonly string[],
  newLines: readonly string[],
  cap: number,
): Promise<Hunk[] | undefined> {
  const matched = await matchLines(oldLines, newLines, cap)
  if (!matched) return undefined
  const hunks: Hunk[] = []
  let oldAt = 0
  let newAt = 0
  const upTo = (oldTo: number, newTo: number) => {
    if (oldTo > oldAt || newTo > newAt) hunks.push({ oldFrom: oldAt, oldTo, newFrom: newAt, newTo })
    oldAt = oldTo + 1
    newAt = newTo + 1
  }
  for (const [index, partner] of matched.entries()) if (partner >= 0) upTo(index, partner)
  upTo(oldLines.length, newLines.length)
  return hunks
}

function blockOf(hunk: Hunk, oldLines: readonly string[], newLines: readonly string[], preview: number): ChangeBlock {
  const removed = oldLines.slice(hunk.oldFrom, hunk.oldTo)
  const added = newLines.slice(hunk.newFrom, hunk.newTo)
  const identity = `${hunk.oldFrom}\0${removed.join('')}\0${added.join('')}`
  return {
    id: createHash('sha256').update(identity).digest('hex').slice(0, 8),
    oldStart: hunk.oldFrom + 1,
    oldLines: removed.length,
    newStart: hunk.newFrom + 1,
    newLines: added.length,
    removed: removed.slice(0, preview).map(previewLine),
    added: added.slice(0, preview).map(previewLine),
  }
}

function previewLine(line: string): string {
  return line.replace(/\n$/, '').slice(0, 160)
}

/** The blocks that meet line ranges of the new text, such as "10-40,88-95"; nothing when the ranges don't parse. */
export function blocksForLines(blocks: readonly ChangeBlock[], ranges: string): string[] | undefined {
  const spans: [number, number][] = []
  for (const piece of ranges.split(',').map(one => one.trim())) {
    if (piece === '') continue
    const numbers = /^(\d+)(?:\s*-\s*(\d+))?$/.exec(piece)
    if (!numbers) return undefined
    const from = Number(numbers[1])
    const to = Number(numbers[2] ?? numbers[1])
    spans.push([Math.min(from, to), Math.max(from, to)])
  }
  const meets = (block: ChangeBlock) => {
    const last = block.newStart + Math.max(block.newLines, 1) - 1
    return spans.some(([from, to]) => block.newStart <= to && last >= from)
  }
  return blocks.filter(meets).map(block => block.id)
}

/** The old text with only the chosen blocks' new lines put in. */
export async function applyBlocks(
  oldText: string,
  newText: string,
  chosen: Iterable<string>,
): Promise<string | undefined> {
  const cut = await blocksOf(oldText, newText, 0)
  if (!cut) return undefined
  const wanted = new Set(chosen)
  const oldLines = splitLines(oldText)
  const newLines = splitLines(newText)
  const pieces: string[] = []
  let oldAt = 0
  for (const [index, hunk] of cut.hunks.entries()) {
    pieces.push(oldLines.slice(oldAt, hunk.oldFrom).join(''))
    const takesNew = wanted.has(cut.blocks[index]?.id ?? '')
    const side = takesNew ? newLines.slice(hunk.newFrom, hunk.newTo) : oldLines.slice(hunk.oldFrom, hunk.oldTo)
    pieces.push(side.join(''))
    oldAt = hunk.oldTo
  }
  return pieces.concat(oldLines.slice(oldAt)).join('')
}
