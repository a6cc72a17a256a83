import { fewAtATime } from '../../base/few-at-a-time.ts'
import type { BranchAnswer } from '../engine/history-records.ts'
import { branchesOf } from './branches/branches.ts'
import { chain } from './chain.ts'
import { HISTORY_MOST } from './history-cache.ts'
import { type HistoryScope, historyRows, type MoreNote, newestFirst } from './history-rows.ts'
import { ensureNumberIndex, NUMBER_INDEX_FROM } from './number-index.ts'
import { readPosition, topNumber } from './position.ts'
import { canAskVault, readSaves } from './read-saves.ts'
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
