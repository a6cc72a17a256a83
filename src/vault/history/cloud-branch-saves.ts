import { fewAtATime } from '../../base/few-at-a-time.ts'
import { branchesOf } from './branches.ts'
import { chain } from './chain.ts'
import type { MoreNote } from './history-rows.ts'
import { canAskVault, readSaves } from './read-saves.ts'
import type { SaveRow } from './save-row.ts'

const READS_AT_ONCE = 4
const READ_MS = 30_000

/** The newest `window` saves of each branch that only the vault has. Nothing keeps them: what is kept counts as held here. */
export async function cloudBranchSaves(root: string, window: number, note: MoreNote): Promise<SaveRow[]> {
  const { branches } = await branchesOf(root)
  const names = branches.filter(branch => branch.remote).map(branch => branch.name)
  if (names.length === 0 || !(await canAskVault(root))) return []
  const lists = await fewAtATime(names, READS_AT_ONCE, async branch => {
    const { rows } = await readSaves(root, { count: window, branch }, { offline: false, timeoutMs: READ_MS })
    if (rows.length >= window) note.more = true
    return chain(rows).map(row => ({ ...row, branch }))
  })
  return lists.flat()
}
