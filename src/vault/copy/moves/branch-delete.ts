import { resolve } from 'node:path'
import { asFields, fieldsOf, words } from '../../../base/json-of.ts'
import { oneAtATime, projectKey } from '../../../base/one-at-a-time.ts'
import { answeredWords } from '../../cloud/ask-cloud.ts'
import { vaultSend } from '../../cloud/vault-requests.ts'
import { archiveBranch } from '../../engine/archive-branch.ts'
import { branchMemo, forgetHistory } from '../../engine/copy-memos.ts'
import { hasDot, NO_REPOSITORY } from '../../engine/vault-paths.ts'
import { currentBranchOf } from '../../history/branches.ts'
import { branchNamed } from '../../history/read-branches.ts'
import { changeProject } from '../../projects/projects-file.ts'
import { publishedId } from '../../projects/repo-id.ts'
import { type Unreached, unreachedRefusal } from '../../projects/wait-for-cloud.ts'
import { branchNameRefusal } from '../../rules/branch-name.ts'
import { TURN_WAIT_MS } from '../../turns/holding-copy.ts'
import { STILL_SENDING, sendingAlone } from '../../turns/sending.ts'

type BranchDeleted =
  | {
      ok: true
      branch: string
      /** The vault had the branch and deleted it. */
      vault: boolean
    }
  | { ok: false; error: string; code?: 'current' | 'default' | 'protected' | Unreached['code']; vault?: boolean }

/** Deletes a branch on the vault and archives it in the copy. Throws "sign in first" when the vault can't be asked. */
export const deleteBranch = oneAtATime(
  'branch delete',
  deleteBranchOnce,
  (folder, name) => `${projectKey(folder)}|${name}`,
)

async function deleteBranchOnce(folder: string, name: string): Promise<BranchDeleted> {
  const root = resolve(folder)
  const branch = String(name ?? '').trim()
  if (branch === '') return { ok: false, error: 'which version?' }
  if (!hasDot(root)) return { ok: false, error: NO_REPOSITORY }
  const refusal = branchNameRefusal(branch)
  if (refusal) return { ok: false, error: refusal }
  // A save of the branch that is on its way would bring it back for everybody.
  const deleted = await sendingAlone(root, () => deleteInBoth(root, branch), TURN_WAIT_MS)
  return deleted ?? { ok: false, error: STILL_SENDING }
}

async function deleteInBoth(root: string, branch: string): Promise<BranchDeleted> {
  // Somebody may have gone there a moment ago, in another process, too.
  forgetHistory(root)
  const current = await currentBranchOf(root)
  if (current.ok && current.branch === branch)
    return { ok: false, code: 'current', error: `you are on ${branch}: switch to another version first` }

  const repository = publishedId(root)
  const unreached = repository && (await unreachedRefusal(root))
  if (unreached) return unreached
  const onVault = repository ? await deleteOnVault(repository, branch) : { ok: true as const, vault: false }
  if (!onVault.ok) return onVault
  const { vault } = onVault
  const failed = await archiveBranch(root, branch)
  if (failed && !(vault && failed.isUnknown)) {
    const { said } = failed
    return { ok: false, vault, error: vault ? `deleted on the vault, but this copy kept it: ${said}` : said }
  }
  branchMemo.delete(root)
  forgetInRecord(root, branch)
  return { ok: true, branch, vault }
}

/** The record's names from the vault are listed until the vault is asked again. */
function forgetInRecord(root: string, branch: string): void {
  try {
    changeProject(root, ({ branchList, unsentBranches }) => {
      const at = unsentBranches?.findIndex(({ name }) => name === branch) ?? -1
      if (at >= 0) unsentBranches!.splice(at, 1)
      if (!branchList) return
      branchList.names = branchList.names.filter(name => name !== branch)
      if (branchList.remote) branchList.remote = branchList.remote.filter(name => name !== branch)
    })
  } catch {
    // The vault's next list drops it.
  }
}

async function deleteOnVault(
  repository: string,
  branch: string,
): Promise<{ ok: true; vault: boolean } | Extract<BranchDeleted, { ok: false }>> {
  const found = await branchNamed(repository, branch)
  if (!found.ok) return found
  if (!found.id) return { ok: true, vault: false }
  const { status, text } = await vaultSend(repository, 'DELETE', `branches/${encodeURIComponent(found.id)}`)
  if (status === 200) return { ok: true, vault: true }
  const { message, error } = fieldsOf(text)
  const reason = words(message) ?? words(asFields(error).message) ?? answeredWords({ status, text })
  const code = /default branch/i.test(reason) ? 'default' : /protect/i.test(reason) ? 'protected' : undefined
  return { ok: false, vault: false, error: `the vault kept ${branch}: ${reason}`, code }
}
