/*
 * Finds the branch a copy stands on, from the memo, then its position, then its status, stopping
 * at the first that names one. A branch that was read goes to the memo and the project record; one
 * from the memo is returned without touching either.
 */
import { resolve } from 'node:path'
import { currentMemo, memoFresh, positionEpoch } from '../../engine/copy-memos.ts'
import { copyStatus } from '../../engine/copy-status.ts'
import { hasDot, NO_REPOSITORY } from '../../engine/vault-paths.ts'
import { changeProject } from '../../projects/projects-file.ts'
import { readPosition } from '../position.ts'

export async function currentBranchOf(
  folder: string,
): Promise<{ ok: true; branch: string } | { ok: false; error: string }> {
  const root = resolve(folder)
  if (!hasDot(root)) return { ok: false, error: NO_REPOSITORY }
  const kept = currentMemo.get(root)
  if (kept && memoFresh(root, kept.at)) return { ok: true, branch: kept.branch }
  const epoch = positionEpoch(root)
  let branch = (await readPosition(root))?.branchName
  if (!branch) {
    // A copy without a save has no position, and still stands on a branch.
    const status = await copyStatus(root)
    branch = status.branch
    if (!branch) return { ok: false, error: status.out.trim().slice(0, 200) || 'no branch' }
  }
  // The epoch was noted before the reads, so a branch read while the copy moved is answered but
  // not remembered here.
  if (positionEpoch(root) === epoch) currentMemo.set(root, { at: Date.now(), branch })
  recordCurrent(root, branch)
  return { ok: true, branch }
}

function recordCurrent(root: string, current: string): void {
  try {
    changeProject(root, record => {
      const list = record.branchList
      if (list?.current === current) return
      const names = list?.names ?? []
      // A current branch missing from the names is added at the end, so the new list holds it.
      record.branchList = { names: names.includes(current) ? names : [...names, current], current, at: Date.now() }
      const remote = list?.remote?.filter(name => name !== current) ?? []
      if (remote.length > 0) record.branchList.remote = remote
    })
  } catch {
    // Without the record whoever asks next only waits longer.
  }
}
