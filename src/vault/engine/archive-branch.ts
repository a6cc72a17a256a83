import { kelm } from './kelm.ts'
import { hasFailed } from './kelm-result.ts'
import { scrubKelm } from './output/error-words.ts'

/** Archives a branch in a copy; answers why it could not. */
export async function archiveBranch(root: string, branch: string) {
  const run = await kelm(root, ['branch', 'archive', branch], { offline: true })
  if (!hasFailed(run)) return undefined
  return { isUnknown: /not found/i.test(run.out), said: scrubKelm(run.out).slice(0, 300) || 'it could not be archived' }
}
