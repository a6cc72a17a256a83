import { fewAtATime } from '../../base/few-at-a-time.ts'
import type { BranchAnswer } from '../engine/history-records.ts'
import { branchesOf } from './branches/branches.ts'
import { chain } from './chain.ts'
import type { MoreNote } from './history-rows.ts'
import { canAskVault, readSaves } from './read-saves.ts'
import type { SaveRow } from './save-row.ts'

const READS_AT_ONCE = 4

type CloudSaves = { window: number; rows: SaveRow[]; more: boolean }

/** What was read last of the branches in a list. The list itself is remembered until the history moves. */
const kept = new WeakMap<BranchAnswer, CloudSaves>()

/** The newest `window` saves of each branch that only the vault has. No cache keeps them: what is in one counts as held here. */
export async function cloudBranchSaves(root: string, window: number, note: MoreNote): Promise<SaveRow[]> {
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
