import { eventList } from '../../../base/event-list.ts'
import { ASKED_SIGNIN_ENDED, askedAsGone, markUnpushed } from '../../projects/push-records.ts'
import type { ProjectRuntime } from '../../turns/runtime.ts'
import { type PushResult, pushWithMerge } from './push-with-merge.ts'

/** A project's saves reached the vault: what waits for them can follow. */
export const pushed = eventList<[root: string]>()

/** A push nobody waits for: after a save made since `madeAt`, and when the follow tick tries again. */
export async function autoPush(root: string, runtime: ProjectRuntime, madeAt?: number): Promise<PushResult> {
  if (askedAsGone(root)) return { ok: false, waiting: true, out: ASKED_SIGNIN_ENDED }
  return pushMade(root, runtime, madeAt)
}

/** Pushes the saves made since then. They count as unsent until they are there, also when this process dies meanwhile. */
export async function pushMade(root: string, runtime: ProjectRuntime, madeAt?: number): Promise<PushResult> {
  if (madeAt !== undefined) markUnpushed(root, madeAt)
  const push = await pushWithMerge(root, runtime)
  afterPush(root, runtime, push)
  if (push.ok) markUnpushed(root, null)
  return push
}

export function afterPush(root: string, runtime: ProjectRuntime, push: PushResult): void {
  if (!push.ok) return
  pushed.tell(root)
  runtime.hostedAt = Date.now()
}
