import { pause } from '../../base/pause.ts'
import type { BranchGraph } from '../engine/history-records.ts'
import { chainBrokenAbove } from './chain.ts'
import { HISTORY_MOST, type HistoryCache, isWholeBranch, keptRows } from './history-cache.ts'
import { canAskVault, readSaves, readSavesHereFirst } from './read-saves.ts'
import type { SaveRow } from './save-row.ts'

/** What the reads of one history list share. */
export type HistoryRead = {
  copy: string
  /** The most rows of a branch. */
  window: number
  graph: BranchGraph
  cache: HistoryCache
  cacheChanged: boolean
  /** Some branch holds more than the window. */
  more: boolean
}

/** The newest saves made on one branch: kept from before while its newest save stands, else from the engine. */
export async function branchSaves(read: HistoryRead, branch: string): Promise<SaveRow[]> {
  const { copy, window } = read
  const node = read.graph.get(branch)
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
