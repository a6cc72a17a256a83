import { resolve } from 'node:path'
import { pause } from '../../base/pause.ts'
import { historyMemo, memoFresh, positionEpoch } from '../engine/copy-memos.ts'
import { branchSaves, type HistoryRead } from './branch-saves.ts'
import { readBranchList } from './branches/branch-list.ts'
import { chain } from './chain.ts'
import { readCurrentBranch } from './current-line.ts'
import { historyCacheKnown, historyCacheLoad, historyCacheSave } from './history-cache.ts'
import { type Position, readPosition } from './position.ts'
import type { SaveRow } from './save-row.ts'

export type HistoryScope = 'all' | 'current'

/** Tells the caller whether a branch was cut at the window. */
export type MoreNote = { more?: boolean }

type Listed = { rows: SaveRow[]; more: boolean }

/** The newest `window` saves of every branch, newest first, without layers. */
export async function historyRows(
  root: string,
  scope: HistoryScope,
  window: number,
  note: MoreNote = {},
): Promise<SaveRow[]> {
  const kept = memoised(root, scope, window) ?? (scope === 'current' ? memoised(root, 'all', window) : undefined)
  if (!kept && scope === 'current' && historyCacheKnown(root)) return historyRows(root, 'all', window, note)
  const list = kept ?? (await readAndKeep(root, scope, window))
  if (list.more) note.more = true
  return list.rows
}

function memoised(root: string, scope: HistoryScope, window: number): Listed | undefined {
  const memo = historyMemo.get(memoKey(root, scope, window))
  return memo && memoFresh(root, memo.at) ? { rows: memo.rows, more: memo.more === true } : undefined
}

async function readAndKeep(root: string, scope: HistoryScope, window: number): Promise<Listed> {
  const epoch = positionEpoch(root)
  const list = scope === 'all' ? await readAllBranches(root, window) : await readCurrentLine(root, window)
  await pause()
  list.rows = newestFirst(list.rows)
  if (list.rows.length > 0 && positionEpoch(root) === epoch) {
    dropStaleLists(root)
    const memo = { at: Date.now(), rows: list.rows, ...(list.more ? { more: true } : {}) }
    historyMemo.set(memoKey(root, scope, window), memo)
  }
  return list
}

/** Each window is a list of its own, and a long one is large. */
function dropStaleLists(root: string): void {
  for (const [key, memo] of historyMemo)
    if (key.startsWith(`${resolve(root)}|`) && !memoFresh(root, memo.at)) historyMemo.delete(key)
}

async function readCurrentLine(root: string, window: number): Promise<Listed> {
  const line = await readCurrentBranch(root, window)
  const rows = chain(line.rows)
  if (rows[0]) rows[0].current = true
  return { rows, more: line.more }
}

async function readAllBranches(root: string, window: number): Promise<Listed> {
  const { out: branches, graph } = await readBranchList(root, true)
  const read: HistoryRead = {
    copy: root,
    window,
    graph,
    cache: historyCacheLoad(root),
    cacheChanged: false,
    more: false,
  }
  const names = branches.map(branch => branch.name)
  const current = branches.find(branch => branch.current)?.name ?? names[0] ?? 'main'
  const position = readPosition(root)
  const rows =
    names.length > 1
      ? await rowsOfBranches(read, names, current, position)
      : await rowsOfOneBranch(read, current, position)
  await pause()
  if (read.cacheChanged) historyCacheSave(root, read.cache, names.length > 0 ? names : [current])
  return { rows, more: read.more }
}

async function rowsOfOneBranch(
  read: HistoryRead,
  branch: string,
  position: Promise<Position | null>,
): Promise<SaveRow[]> {
  const { rows, working } = await workingBranch(read, branch, position)
  for (const row of chain(rows)) row.branch = branch
  const current = rows.find(row => row.signature === working) ?? rows[0]
  if (current) current.current = true
  return rows
}

async function rowsOfBranches(
  read: HistoryRead,
  names: string[],
  current: string,
  position: Promise<Position | null>,
): Promise<SaveRow[]> {
  const lists = await Promise.all(
    names.map(async name =>
      name === current ? (await workingBranch(read, name, position)).rows : branchSaves(read, name),
    ),
  )
  const working = (await position)?.revision
  const list = new Map<string, SaveRow>()
  for (const [at, branch] of names.entries()) {
    const node = read.graph.get(branch)
    const own = (lists[at] ?? []).filter(row => node?.id === undefined || row.branchId === node.id)
    for (const row of chain(own, node?.parentSig)) {
      // A save that two branches hold is listed under the first of them.
      if (list.has(row.signature)) continue
      row.branch = branch
      if (row.signature === working) row.current = true
      list.set(row.signature, row)
    }
  }
  const rows = [...list.values()]
  if (!rows.some(row => row.current)) {
    const newest = rows.find(row => row.branch === current) ?? rows[0]
    if (newest) newest.current = true
  }
  return rows
}

/**
 * The rows of the branch the copy is on. When the working files are not at its newest save, the line behind them fills
 * in what the branch's own list lacks; `working` is the save they are on.
 */
async function workingBranch(
  read: HistoryRead,
  branch: string,
  position: Promise<Position | null>,
): Promise<{ rows: SaveRow[]; working: string | undefined }> {
  const [rows, at] = await Promise.all([branchSaves(read, branch), position])
  const tip = read.graph.get(branch)?.latest ?? rows[0]?.signature
  if (at && at.revision === tip) return { rows, working: at.revision }
  const line = await readCurrentBranch(read.copy, read.window)
  if (line.more) read.more = true
  const behind = new Set(line.rows.map(row => row.signature))
  const ahead = rows.filter(row => !behind.has(row.signature))
  return { rows: [...ahead, ...line.rows], working: at?.revision ?? line.rows[0]?.signature }
}

/** Sorts by date; rows without one go last, and equal times keep their order. */
export function newestFirst(rows: SaveRow[]): SaveRow[] {
  const times = new Map(rows.map(row => [row, Date.parse(row.date) || Number.NEGATIVE_INFINITY]))
  return rows.sort((a, b) => {
    const [left, right] = [times.get(a) ?? 0, times.get(b) ?? 0]
    return left === right ? 0 : right - left
  })
}

function memoKey(root: string, scope: HistoryScope, window: number): string {
  return `${resolve(root)}|${scope}|${window}`
}
