import { resolve } from 'node:path'
import { pause } from '../../base/pause.ts'
import { historyMemo, memoFresh, positionEpoch } from '../engine/copy-memos.ts'
import type { BranchGraph } from '../engine/history-records.ts'
import {
  HISTORY_MOST,
  type HistoryCache,
  historyCacheKnown,
  historyCacheLoad,
  historyCacheSave,
  isWholeBranch,
  keptRows,
} from './history-cache.ts'
import { type Position, readPosition } from './position.ts'
import { readBranchList } from './read-branches.ts'
import { canAskVault, readSaves, readSavesHereFirst } from './read-saves.ts'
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

function memoKey(root: string, scope: HistoryScope, window: number): string {
  return `${resolve(root)}|${scope}|${window}`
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

/** Sorts by date; rows without one go last, and equal times keep their order. */
export function newestFirst(rows: SaveRow[]): SaveRow[] {
  const times = new Map(rows.map(row => [row, Date.parse(row.date) || Number.NEGATIVE_INFINITY]))
  return rows.sort((a, b) => {
    const [left, right] = [times.get(a) ?? 0, times.get(b) ?? 0]
    return left === right ? 0 : right - left
  })
}

async function readCurrentLine(root: string, window: number): Promise<Listed> {
  const line = await readCurrentBranch(root, window)
  const rows = chain(line.rows)
  if (rows[0]) rows[0].current = true
  return { rows, more: line.more }
}

/** What the reads of one history list share. */
type HistoryRead = {
  copy: string
  /** The most rows of a branch. */
  window: number
  graph: BranchGraph
  cache: HistoryCache
  cacheChanged: boolean
  /** Some branch holds more than the window. */
  more: boolean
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

/** The newest saves made on one branch: kept from before while its newest save stands, else from the engine. */
async function branchSaves(read: HistoryRead, branch: string): Promise<SaveRow[]> {
  const { copy, window } = read
  const node = read.graph.get(branch)
  // It has no save of its own yet.
  if (node?.latest !== undefined && node.latest === node.parentSig) return []
  const kept = node?.latest === undefined ? undefined : read.cache.get(branch)
  if (kept && kept.tip === node?.latest && (isWholeBranch(kept) || kept.rows.length >= window)) {
    if (!isWholeBranch(kept) || kept.rows.length > window) read.more = true
    return kept.rows.slice(0, window).map(row => ({ ...row, parents: [] }))
  }
  const rows = await readBranch(copy, branch, window, node?.parentSig)
  const cut = rows.length >= window
  if (cut) read.more = true
  if (node?.latest !== undefined && rows.length > 0 && !chainBrokenAbove(rows, node.parentSig, cut)) {
    const cap = rows.length > HISTORY_MOST ? HISTORY_MOST : window
    read.cache.set(branch, { tip: node.latest, rows: keptRows(rows), cap })
    read.cacheChanged = true
  }
  return rows
}

async function readBranch(root: string, branch: string, count: number, start?: string): Promise<SaveRow[]> {
  const asked = { count, branch }
  let { rows } = await readSavesHereFirst(root, asked)
  await pause()
  if (chainBrokenAbove(rows, start, rows.length >= count) && (await canAskVault(root))) {
    const online = await readSaves(root, asked, { offline: false, timeoutMs: 8000 })
    if (online.rows.length > rows.length) rows = online.rows
  }
  return rows
}

/** The page of a walk along the line, and of the vault's own history. */
export const HISTORY_PAGE = 500

/** The saves from the one the working files are on backwards. */
async function readCurrentBranch(root: string, window: number): Promise<{ rows: SaveRow[]; more: boolean }> {
  let { rows, more } = await walkLine(root, window)
  const broken = () => chainBrokenAbove(rows, undefined, more)
  const keepLonger = (read: { rows: SaveRow[] }) => {
    if (read.rows.length > rows.length) rows = read.rows
  }
  if (broken() && (await canAskVault(root)))
    keepLonger(await readSaves(root, { count: HISTORY_PAGE }, { offline: false, timeoutMs: 8000 }))
  if ((rows.length === 0 || broken()) && (await canAskVault(root)))
    keepLonger(await readSaves(root, { count: HISTORY_PAGE, remote: true }, { offline: false }))
  if (rows.length > window) {
    rows = rows.slice(0, window)
    more = true
  }
  return { rows, more }
}

async function walkLine(root: string, window: number): Promise<{ rows: SaveRow[]; more: boolean }> {
  const page = Math.min(HISTORY_PAGE, window)
  const rows: SaveRow[] = []
  let offline = true
  let cursor: string | undefined
  for (;;) {
    const asked = { count: page, ...(cursor === undefined ? {} : { revision: cursor }) }
    let read = await readSaves(root, asked, { offline })
    if (offline && (!read.ok || read.rows.length === 0) && (await canAskVault(root))) {
      offline = false
      read = await readSaves(root, asked, { offline })
    }
    // A later page begins with the row that the one before ended with.
    const fresh = cursor === undefined ? read.rows : read.rows.slice(1)
    rows.push(...fresh)
    if (fresh.length === 0 || read.rows.length < page) return { rows, more: false }
    if (rows.length >= window) return { rows: rows.slice(0, window), more: true }
    const last = rows.at(-1)?.signature
    if (!last || last === cursor) return { rows, more: false }
    cursor = last
  }
}

/**
 * Lets the parents of rows, newest first, follow their list: the next older row (or `start` for the last), then the
 * merge. The rows are changed in place and answered.
 */
export function chain(rows: SaveRow[], start?: string): SaveRow[] {
  for (const [at, row] of rows.entries()) row.parents = idsOf(rows[at + 1]?.signature ?? start, row.merge)
  return rows
}

/** The same for a page, which leaves off in the midst of a line. */
export function chainPage(rows: SaveRow[]): SaveRow[] {
  return chain(rows, rows.at(-1)?.parents[0])
}

function idsOf(...ids: (string | undefined)[]): string[] {
  return ids.filter((id): id is string => id !== undefined && id !== '')
}

/** Whether some row's first parent is neither in the list nor the one allowed. */
export function chainBroken(rows: SaveRow[], allowed?: string): boolean {
  const listed = new Set(rows.map(row => row.signature))
  return rows.some(({ parents: [first] }) => first !== undefined && first !== allowed && !listed.has(first))
}

/** The same for a list cut by its limit, whose last row leads on to saves that were not asked for. */
function chainBrokenAbove(rows: SaveRow[], allowed: string | undefined, cut: boolean): boolean {
  const last = rows.at(-1)
  if (!cut || !last) return chainBroken(rows, allowed)
  return chainBroken([...rows.slice(0, -1), { ...last, parents: [] }], allowed)
}
