import { markUnpushed } from '../../projects/push-records.ts'
import type { ProjectRuntime } from '../../projects/runtime.ts'
import { afterPush } from '../transfer/auto-push.ts'
import { type PushResult, pushWithMerge } from '../transfer/push-with-merge.ts'
import { pushFailDetail } from '../transfer/push-words.ts'

/** Pushes a save that ended a clash. One that does not go through is owed, and the project's status says why. */
export async function pushClashSave(root: string, runtime: ProjectRuntime): Promise<PushResult> {
  const push = await pushWithMerge(root, runtime)
  afterPush(root, runtime, push)
  runtime.pushPending = !push.ok
  markUnpushed(root, push.ok ? null : Date.now())
  // A clash that the push ran into has set the status and its words already.
  if (push.conflicted) return push
  runtime.status = 'ready'
  if (push.ok) delete runtime.detail
  else runtime.detail = await pushFailDetail(root, push.out)
  return push
}
