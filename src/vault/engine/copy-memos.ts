import { resolve } from 'node:path'
import { isRecent } from '../../base/recent.ts'
import { fromAbove } from './from-above.ts'
import type { BranchAnswer, BranchGraph, PositionRecord, SaveRow } from './history-records.ts'

const MEMO_MS = 20_000

export type HistoryMemo = { at: number; rows: SaveRow[]; more?: boolean }

/** History reads, by the copy's resolved path, a bar and the read's own key. */
export const historyMemo = new Map<string, HistoryMemo>()
/** Pages by number, by the copy's resolved path, a bar and the page's own key; the oldest first. */
export const pageMemo = new Map<string, SaveRow[]>()
/** The name of the branch a copy is on, by its resolved path; so are the memos below. */
export const currentMemo = new Map<string, { at: number; branch: string }>()
export const branchMemo = new Map<string, { at: number; answer: BranchAnswer }>()
export const graphMemo = new Map<string, { at: number; graph: BranchGraph }>()
/** Positions, settled or still being read. */
export const positionMemo = new Map<string, { at: number; value: Promise<PositionRecord> }>()

const epochs = new Map<string, number>()

/** Grows each time the copy's history may have moved; a read that saw it grow is not to be kept. */
export function positionEpoch(root: string): number {
  return epochs.get(resolve(root)) ?? 0
}

/** Drops what is remembered of a copy's history. A branch switch leaves the list of branches as it was. */
export function forgetHistory(folder: string, keepBranches = false): void {
  const root = resolve(folder)
  for (const memo of [historyMemo, pageMemo])
    for (const key of memo.keys()) if (key.startsWith(`${root}|`)) memo.delete(key)
  currentMemo.delete(root)
  positionMemo.delete(root)
  epochs.set(root, positionEpoch(root) + 1)
  if (keepBranches) return
  branchMemo.delete(root)
  graphMemo.delete(root)
}

/** Drops every copy's history rows, branch lists, current branches and branch graphs. */
export function forgetAllMemos(): void {
  for (const memo of [historyMemo, branchMemo, currentMemo, graphMemo]) memo.clear()
}

/** Whether a memo taken at `at` may still be used: for 20 s, or without limit while every change is reported here. */
export function memoFresh(root: string, at: number, now = Date.now()): boolean {
  return fromAbove().hearsOfEveryMove(root) || isRecent(at, MEMO_MS, now)
}

export function resetForTests(): void {
  forgetAllMemos()
  pageMemo.clear()
  positionMemo.clear()
  epochs.clear()
}
