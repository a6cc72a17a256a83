import { refreshVersionCount } from '../../history/position.ts'
import { readSaves } from '../../history/read-saves.ts'
import { noteStatus, type ProjectRuntime } from '../../turns/runtime.ts'
import { pushMade } from '../transfer/auto-push.ts'
import { pushFailDetail } from '../transfer/push-failure.ts'
import type { PushResult } from '../transfer/push-with-merge.ts'

/** Pushes a save that ended a clash. One that does not go through is owed, and the project's status says why. */
export async function pushClashSave(root: string, runtime: ProjectRuntime): Promise<PushResult> {
  const { rows } = await readSaves(root, { count: 1 }, { offline: true })
  const push = await pushMade(root, runtime, Date.parse(rows[0]?.date ?? '') || Date.now())
  runtime.pushPending = !push.ok
  // A clash that the push ran into has set the status and its words already.
  if (push.clash) return push
  noteStatus(runtime, 'ready', push.ok ? undefined : await pushFailDetail(root, push))
  return push
}

/** Pushes the save that keeps both versions of these files. */
export async function pushSuperposed(root: string, runtime: ProjectRuntime, paths: string[]): Promise<PushResult> {
  const push = await pushClashSave(root, runtime)
  if (push.ok) {
    const what = paths.length === 1 ? `${paths[0]} is` : `${paths.length} files are`
    noteStatus(runtime, 'ready', `${what} in superposition: both versions kept`)
  }
  runtime.lastVersionAt = Date.now()
  await refreshVersionCount(root)
  return push
}
