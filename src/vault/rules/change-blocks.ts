import { EDIT_CAP } from './match-lines.ts'

/** One block of difference between a saved text and the working text. Line numbers count from 1. */
export type ChangeBlock = {
  id: string
  oldStart: number
  oldLines: number
  newStart: number
  newLines: number
  removed: string[]
  added: string[]
}

/** A block's span, as half-open ranges of lines counted from 0. */
export type Hunk = { oldFrom: number; oldTo: number; newFrom: number; newTo: number }

export function blocksOf(
  _oldText: string,
  _newText: string,
  _preview = 3,
  _cap = EDIT_CAP,
): { blocks: ChangeBlock[]; hunks: Hunk[] } | undefined {
  throw new Error('not built')
}

export function blocksForLines(_blocks: readonly ChangeBlock[], _ranges: string): string[] | undefined {
  throw new Error('not built')
}

export function applyBlocks(
  _oldText: string,
  _newText: string,
  _chosen: Iterable<string>,
  _cap = EDIT_CAP,
): string | undefined {
  throw new Error('not built')
}
