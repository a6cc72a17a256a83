import { resolve } from 'node:path'
import { fewAtATime } from '../../base/pause.ts'
import { pageMemo, positionEpoch } from '../engine/copy-memos.ts'
import type { BranchAnswer } from '../engine/history-records.ts'
import { branchesOf } from './branches.ts'
import { HISTORY_MOST } from './history-cache.ts'
import { chain, chainPage, type HistoryScope, historyRows, type MoreNote, newestFirst } from './history-rows.ts'
import { ensureNumberIndex, firstWhere, NUMBER_INDEX_FROM, numberStart, type Tally } from './number-index.ts'
import { type Position, readPosition, topNumber } from './position.ts'
import { canAskVault, readSaves, readSavesHereFirst, type SavesAsked } from './read-saves.ts'
import { withRowLayers } from './row-layers.ts'
import type { SaveRow } from './save-row.ts'

type HistoryWindow = { rows: SaveRow[]; more: boolean; tipNumber: number; branch: string }

/** The whole history, newest first, with side saves, clash marks and tags. */
export async function getHistoryQuiet(root: string, scope: HistoryScope = 'all', note?: MoreNote): Promise<SaveRow[]> {
  // Drops the rows remembered from before another process moved the copy.
  await readPosition(root)
  return withRowLayers(root, await rowsAlsoOfCloud(root, scope, HISTORY_MOST, note))
}

/** The newest `count` saves of each branch. */
export async function getHistoryWindowQuiet(root: string, scope: HistoryScope, count: number): Promise<HistoryWindow> {
  const note: MoreNote = {}
  const position = await readPosition(root)
  const rows = await withRowLayers(root, await rowsAlsoOfCloud(root, scope, Math.max(1, Math.trunc(count) || 1), note))
  const tipNumber = position ? topNumber(position) : rows.length
  // Pages by number follow the first window of a long history; their index grows meanwhile.
  if (tipNumber > NUMBER_INDEX_FROM) ensureNumberIndex(root).catch(() => {})
  return { rows, more: note.more === true, tipNumber, branch: position?.branchName ?? 'main' }
}

async function rowsAlsoOfCloud(
  root: string,
  scope: HistoryScope,
  window: number,
  note: MoreNote = {},
): Promise<SaveRow[]> {
  const rows = await historyRows(root, scope, window, note)
  const away = scope === 'all' ? await cloudBranchSaves(root, window, note) : []
  if (away.length === 0) return rows
  const listed = new Set(rows.map(row => row.signature))
  return newestFirst([...rows, ...away.filter(row => !listed.has(row.signature))])
}

const READS_AT_ONCE = 4

type CloudSaves = { window: number; rows: SaveRow[]; more: boolean }

/** What was read last of the branches in a list. The list itself is remembered until the history moves. */
const kept = new WeakMap<BranchAnswer, CloudSaves>()

/** The newest `window` saves of each branch that only the vault has. No cache keeps them: what is in one counts as held here. */
async function cloudBranchSaves(root: string, window: number, note: MoreNote): Promise<SaveRow[]> {
  const answer = await branchesOf(root)
  const names = answer.branches.filter(branch => branch.remote).map(branch => branch.name)
  if (names.length === 0) return []
  let saves = kept.get(answer)
  if (saves?.window !== window) {
    if (!(await canAskVault(root))) return []
    saves = { window, ...(await readBranches(root, names, window)) }
    if (saves.rows.length > 0) kept.set(answer, saves)
  }
  if (saves.more) note.more = true
  return saves.rows
}

async function readBranches(root: string, names: string[], window: number): Promise<Omit<CloudSaves, 'window'>> {
  const lists = await fewAtATime(names, READS_AT_ONCE, async branch => {
    const { rows } = await readSaves(root, { count: window, branch }, { offline: false })
    return chain(rows).map(row => ({ ...row, branch }))
  })
  return { rows: lists.flat(), more: lists.some(rows => rows.length >= window) }
}

type HistoryPage = { rows: SaveRow[]; tipNumber: number; branch: string; more: boolean }

const MOST_ROWS = 50_000
const MOST_PAGES_KEPT = 400
const MOST_ROWS_A_PAGE = 5000
/** Of all remembered pages together: a row takes about a kilobyte. */
const MOST_ROWS_KEPT = 50_000

/** A page of the current branch by save number, newest first; `from` null starts at the top. */
export async function historyPageQuiet(
  root: string,
  from: number | null,
  count: number,
  after?: string,
): Promise<HistoryPage> {
  const position = await readPosition(root)
  if (!position) return { rows: [], tipNumber: 0, branch: 'main', more: false }
  const top = topNumber(position)
  const size = clamp(count, 1, MOST_ROWS)
  const start = from === null ? top : clamp(from, 1, top)
  const key = [resolve(root), position.branchId ?? position.branchName, start, size, after ?? ''].join('|')
  const epoch = positionEpoch(root)
  let kept = pageMemo.get(key)
  if (!kept) {
    kept = await readPage(root, position, start, size, after)
    if (positionEpoch(root) === epoch) keepPage(key, kept)
  }
  const working = position.revision.toLowerCase()
  // Copies: what is remembered must not change with what a caller does to its page.
  const rows = kept.map(row => (row.signature === working ? { ...row, current: true as const } : { ...row }))
  return {
    rows: await withRowLayers(root, rows),
    tipNumber: top,
    branch: position.branchName,
    more: (kept.at(-1)?.version ?? 0) > 1,
  }
}

async function readPage(
  root: string,
  position: Position,
  start: number,
  size: number,
  after: string | undefined,
): Promise<SaveRow[]> {
  const { asked, skip } = await pageRead(root, position, start, size, after)
  const read = await readSavesHereFirst(root, asked)
  const rows = chainPage(read.rows.slice(skip))
  for (const row of rows) row.branch = position.branchName
  return rows
}

/** What to ask the engine for, and how many rows of its answer lie above the page. */
async function pageRead(
  root: string,
  position: Position,
  start: number,
  size: number,
  after: string | undefined,
): Promise<{ asked: SavesAsked; skip: number }> {
  if (after) return { asked: { count: size + 1, revision: after }, skip: 1 }
  const place = position.tip ? await numberStart(root, position, start) : undefined
  if (place) return { asked: { count: size + place.skip, revision: place.save }, skip: place.skip }
  ensureNumberIndex(root).catch(() => {})
  return { asked: { count: size, revision: start }, skip: 0 }
}

function keepPage(key: string, rows: SaveRow[]): void {
  if (rows.length === 0 || rows.length > MOST_ROWS_A_PAGE) return
  pageMemo.set(key, rows)
  let total = 0
  for (const page of pageMemo.values()) total += page.length
  for (const [oldest, page] of pageMemo) {
    if (pageMemo.size <= MOST_PAGES_KEPT && total <= MOST_ROWS_KEPT) return
    pageMemo.delete(oldest)
    total -= page.length
  }
}

function clamp(value: number, low: number, high: number): number {
  return Math.max(low, Math.min(high, Math.trunc(value) || low))
}

const MOST_BETWEEN_POINTS = 5000

/** The newest save of the current branch made at or before the time, or null. */
export async function saveAtTime(root: string, time: number): Promise<SaveRow | null> {
  const position = await readPosition(root)
  if (!position || !Number.isFinite(time)) return null
  const top = topNumber(position)
  const index = top > NUMBER_INDEX_FROM ? await ensureNumberIndex(root).catch(() => null) : null
  if (!index?.points.length) return bisectSaves(root, time, top)
  const above = firstWhere(index.points, ([, , at]) => at > time)
  const low = index.points[above - 1]?.[0] ?? 1
  const high = index.points[above]?.[0] ?? top
  const page = await historyPageQuiet(root, high, Math.min(high - low + 1, MOST_BETWEEN_POINTS))
  return page.rows.find(row => !row.side && isAtOrBefore(row, time)) ?? null
}

async function bisectSaves(root: string, time: number, top: number): Promise<SaveRow | null> {
  let best: SaveRow | null = null
  let low = 1
  let high = top
  while (low <= high) {
    const middle = (low + high) >> 1
    const row = (await historyPageQuiet(root, middle, 1)).rows.find(row => !row.side)
    if (row && isAtOrBefore(row, time)) {
      best = row
      low = middle + 1
    } else high = middle - 1
  }
  return best
}

function isAtOrBefore(row: SaveRow, time: number): boolean {
  return Date.parse(row.date) <= time
}

type HistoryTally = {
  /** The top number the counts reach up to. */
  tip: number
  tally: Tally
  /** How many saves were made at or after the time asked for. */
  since?: number
}

export async function historyTally(root: string, since?: number | null): Promise<HistoryTally | null> {
  const index = await ensureNumberIndex(root)
  if (!index?.tally) return null
  const answer = { tip: index.hi, tally: index.tally }
  if (typeof since !== 'number' || !Number.isFinite(since)) return answer
  const before = await saveAtTime(root, since - 1)
  return { ...answer, since: Math.max(0, index.hi - (before?.version ?? 0)) }
}
