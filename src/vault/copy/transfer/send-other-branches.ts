import { lastOutputLine } from '../../engine/output/output-lines.ts'
import { readPosition } from '../../history/position.ts'
import { branchGraph } from '../../history/read-branches.ts'
import { keepUnsent, lookForUnsent, type UnsentBranch } from '../../history/unsent-branches.ts'
import { tellPushProgress } from '../../turns/progress.ts'
import { pushBranch } from './push-with-merge.ts'

/**
 * Sends what waits on branches that the copy does not stand on, and answers their names. One that somebody deleted stays
 * here, or the next push of anybody who once had it would bring it back; so does one that clashes with what others sent.
 */
export async function sendOtherBranches(root: string): Promise<string[]> {
  if ((await branchGraph(root)).size < 2) return []
  const here = (await readPosition(root))?.branchName
  const unsent = (await lookForUnsent(root)) ?? []
  const sent: string[] = []
  const stay: UnsentBranch[] = []
  for (const branch of unsent) {
    if (branch.name === here || branch.deleted) {
      stay.push(branch)
      continue
    }
    const push = await pushBranch(root, branch.name)
    if (push.ok) sent.push(branch.name)
    else stay.push({ name: branch.name, why: lastOutputLine(push.out, 200) ?? 'the vault did not take it' })
    // What was told of this one's progress began a transfer for whoever listens.
    tellPushProgress({ path: root, phase: 'sent' })
  }
  if (unsent.length > 0) keepUnsent(root, stay)
  return sent
}
