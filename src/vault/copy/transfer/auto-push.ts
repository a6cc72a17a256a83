import { positionMemo } from '../../engine/copy-memos.ts'
import { pushRun } from '../../engine/output/push-output.ts'
import { unsentSince } from '../../history/outgoing.ts'
import { readPosition, refreshVersionCount } from '../../history/position.ts'
import { readSaves } from '../../history/read-saves.ts'
import { changeProject, type ProjectsSaved, recordAt } from '../../projects/projects-file.ts'
import { ASKED_SIGNIN_ENDED, askedAsGone, markUnpushed } from '../../projects/push-records.ts'
import { drainSaveTags, saveTagsWait } from '../../tags/sticky-tags.ts'
import { noteStatus, type ProjectRuntime } from '../../turns/runtime.ts'
import { sendingAlone } from '../../turns/sending.ts'
import { pushFailDetail } from './push-failure.ts'
import { havingForSteps, type PushOptions, type PushResult, pushWithMerge } from './push-with-merge.ts'
import { sendOtherBranches } from './send-other-branches.ts'

/** Whether each save is sent at once, and what others send comes down, too. */
export function setAutoPush(path: string, on: boolean): ProjectsSaved {
  return changeProject(path, record => {
    if (on) record.autoPush = true
    else delete record.autoPush
  })
}

/** A push nobody asked for, after a save and when an owed one is tried again. Others have the copy meanwhile. */
export async function autoPush(root: string, runtime: ProjectRuntime): Promise<PushResult> {
  if (askedAsGone(root)) return { ...pushRun({ ok: false, out: ASKED_SIGNIN_ENDED }), waiting: true }
  const wasOwed = runtime.pushPending === true
  const push = await pushOnce(root, runtime, { having: havingForSteps(root) })
  // Whoever saved here meanwhile left the sending to this one, unless they send by hand. So did whoever settled a clash.
  const isWanted = recordAt(root)?.autoPush === true || (!wasOwed && runtime.pushPending === true)
  if (push.ok && !push.accepted && isWanted && recordAt(root)?.unpushedAt !== undefined)
    await pushOnce(root, runtime, { having: havingForSteps(root) })
  // So did whoever went to another branch before their save was sent.
  const { autoPush: isOn, unsentBranches = [] } = recordAt(root) ?? {}
  if (push.ok && isOn && unsentBranches.some(({ why, deleted }) => !why && !deleted))
    await sendingAlone(root, () => sendOtherBranches(root), 0)
  return push
}

/** Pushes the saves made since then. They count as unsent until they are there, also when this process dies meanwhile. */
export function pushMade(
  root: string,
  runtime: ProjectRuntime,
  madeAt: number,
  options?: PushOptions,
): Promise<PushResult> {
  markUnpushed(root, madeAt)
  return pushOnce(root, runtime, options)
}

async function pushOnce(root: string, runtime: ProjectRuntime, options?: PushOptions): Promise<PushResult> {
  const send = async () => {
    const push = await pushWithMerge(root, runtime, options)
    await afterPush(root, runtime, push)
    if (push.ok) await noteSent(root, push)
    return push
  }
  return (await sendingAlone(root, send, 0)) ?? { ...pushRun({ ok: false, out: '' }), afterAnother: true }
}

/** Notes that a push went through, and answers whether somebody saved here meanwhile, which waits for the next one. */
export async function noteSent(root: string, { accepted, save }: PushResult): Promise<boolean> {
  markUnpushed(root, null)
  // Another program may have saved here a moment ago.
  positionMemo.delete(root)
  const isSavedSince = accepted
    ? save !== undefined && (await readPosition(root))?.tip.toLowerCase() !== save
    : (await unsentSince(root)) !== undefined
  if (isSavedSince) markUnpushed(root, Date.now())
  return isSavedSince
}

/** The saves reached the vault: the words that wait for them can follow. */
export async function afterPush(root: string, runtime: ProjectRuntime, push: PushResult): Promise<void> {
  if (!push.ok) return
  await sendSaveTags(root, push).catch(() => {})
  runtime.hostedAt = Date.now()
}

async function sendSaveTags(root: string, { accepted }: PushResult): Promise<void> {
  if (!saveTagsWait(root)) return
  const position = await readPosition(root)
  const { branchId: branch, remote, revision } = position ?? {}
  const save = remote ?? revision
  // The vault's newest save is still somebody else's while it merges the push. Words on what was saved meanwhile wait.
  const isNewest = !accepted && save === position?.tip
  await drainSaveTags(root, branch && save && isNewest ? { branch, save } : undefined)
}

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
