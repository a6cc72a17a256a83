import { bringingBack } from '../../engine/kelm-transfer.ts'
import { pathInProject } from '../../rules/path-in-project.ts'
import { pushNow } from '../transfer/push-now.ts'
import type { PushOutcome } from '../transfer/push-outcome.ts'

/** A push that may bring the named erased files back into the vault's history. */
export async function bringBackNow(root: string, paths: readonly string[]): Promise<PushOutcome> {
  const wanted = [...new Set(paths.map(path => pathInProject(String(path))))].filter(path => path !== '')
  if (wanted.length === 0) {
    const error = 'which file? name the path the vault said it brings back'
    return { ok: false, changed: false, outcome: 'failed', error }
  }
  return bringingBack(root, wanted, () => pushNow(root))
}
