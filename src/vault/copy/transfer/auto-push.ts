import type { ProjectRuntime } from '../../projects/runtime.ts'
import type { PushResult } from './push-with-merge.ts'

/** A push nobody waits for: after a save, and by the follow tick. */
export async function autoPush(root: string, runtime: ProjectRuntime): Promise<PushResult> {
  throw new Error(`not built: ${root} ${runtime}`)
}

/** What follows a push that went through: its "pushed" event, and the time it was hosted. */
export async function afterPush(root: string, runtime: ProjectRuntime, push: PushResult): Promise<void> {
  throw new Error(`not built: ${root} ${runtime} ${push.ok}`)
}
