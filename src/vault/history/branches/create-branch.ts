/*
 * Checks a new branch's name, has the engine create it through `hereElseOnVault`, and forgets the
 * copy's remembered list. Each check returns its refusal before the engine is started, and a
 * failed run leaves the memo as it was.
 */
import { resolve } from 'node:path'
import { branchMemo } from '../../engine/copy-memos.ts'
import { kelm } from '../../engine/kelm.ts'
import { hasFailed } from '../../engine/kelm-result.ts'
import { scrubKelm } from '../../engine/output/error-words.ts'
import { hasDot, NO_REPOSITORY } from '../../engine/vault-paths.ts'
import { branchNameRefusal } from '../../rules/branch-name.ts'
import { hereElseOnVault } from '../here-else-on-vault.ts'

export async function createBranch(
  root: string,
  name: string,
): Promise<{ ok: true; branch: string } | { ok: false; error: string }> {
  const branch = String(name ?? '').trim()
  if (branch === '') return { ok: false, error: 'what should the version be called?' }
  const refusal = branchNameRefusal(branch)
  if (refusal) return { ok: false, error: refusal }
  if (!hasDot(root)) return { ok: false, error: NO_REPOSITORY }
  const { ok, out } = await hereElseOnVault(root, async offline => {
    const run = await kelm(root, ['branch', 'create', branch], { offline })
    return { ...run, ok: !hasFailed(run) }
  })
  if (!ok) return { ok: false, error: scrubKelm(out).slice(0, 300) || 'it could not be created' }
  // The remembered list lacks the new branch and would be answered for as long as it counts as
  // fresh.
  branchMemo.delete(resolve(root))
  return { ok: true, branch }
}
