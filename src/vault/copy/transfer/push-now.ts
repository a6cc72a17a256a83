import { basename } from 'node:path'
import { oneAtATime } from '../../../base/one-at-a-time.ts'
import { forgetVaultJwt, mintRefused } from '../../cloud/vault-tokens.ts'
import { kelmTransfer } from '../../engine/kelm.ts'
import { outputLines } from '../../engine/output/output-lines.ts'
import { bringingBack } from '../../engine/transfers.ts'
import { repoIdAt } from '../../engine/vault-paths.ts'
import { olderHistoryWords } from '../../history/older-history.ts'
import { readPosition } from '../../history/position.ts'
import { myRung, projectProtect, RUNG_KEPT_MS } from '../../projects/access.ts'
import { clearRemoteGone, goneOnVault } from '../../projects/gone-on-vault.ts'
import { isPublished, recordAt } from '../../projects/projects-file.ts'
import { markPendingVerdict } from '../../projects/push-records.ts'
import { vaultReachable } from '../../projects/wait-for-cloud.ts'
import { pathInProject } from '../../rules/path-in-project.ts'
import { holdingCopy, TURN_WAIT_MS } from '../../turns/holding-copy.ts'
import { endOwedPush, type ProjectRuntime } from '../../turns/runtime.ts'
import { sendingAlone } from '../../turns/sending.ts'
import { afterPush, autoPush, noteSent } from './auto-push.ts'
import { withVersions } from './erased-coming-back.ts'
import { type PushOutcome, pushFailure, unreachablePush } from './push-failure.ts'
import { havingForSteps, type PushResult, pushWithMerge } from './push-with-merge.ts'
import { sendOtherBranches } from './send-other-branches.ts'

/** Sends the copy's saves to the vault now. A second push of the same project meanwhile is refused. */
export const pushNow: (root: string) => Promise<PushOutcome> = oneAtATime(
  'push',
  pushNowOnce,
  undefined,
  (error): PushOutcome => ({ ok: false, changed: false, outcome: 'busy', code: 'already_running', error }),
)

const UNPUBLISHED: PushOutcome = {
  ok: false,
  changed: false,
  outcome: 'unpublished',
  error: 'this project is on this machine only. Publish it to push to the cloud.',
}

async function pushNowOnce(root: string): Promise<PushOutcome> {
  if (!isPublished(root)) return UNPUBLISHED
  const reach = vaultReachable(root)
  const rung = myRung(root, { maxAgeMs: RUNG_KEPT_MS })
  const busy: PushOutcome = { ok: false, changed: false, outcome: 'busy', error: `${basename(root)} is still working` }
  // What is being saved goes along.
  const runtime = await holdingCopy(root, async project => project)
  if (!runtime) return busy
  const send = async (): Promise<PushOutcome> => {
    // Somebody may have disconnected it during the wait.
    if (!isPublished(root)) return UNPUBLISHED
    const wasOwed = runtime.pushPending === true
    const push = await pushOrMend(root, runtime, reach)
    if (push.unreachable) return unreachablePush(root, runtime)
    const counted = {
      ...(push.ahead !== undefined && { pushed: push.ahead }),
      ...(push.aside && { aside: push.aside }),
    }
    if (push.ok) return { ...counted, ...(await sentOutcome(root, runtime, push, wasOwed)) }
    return { ...counted, ...(await pushFailure(root, runtime, push, await rung)) }
  }
  const sent = await sendingAlone(root, send, TURN_WAIT_MS)
  // Whoever saved here meanwhile was told that it goes up after this. No other process may be there to send it.
  const isOwed = sent?.ok && !sent.accepted && runtime.pushPending
  if (isOwed && (await autoPush(root, runtime).catch(() => undefined))?.ok) endOwedPush(runtime)
  return sent ?? busy
}

/** A push that could not read the project on the vault, although it is there, is made once more after a sync. */
async function pushOrMend(root: string, runtime: ProjectRuntime, reach: Promise<boolean>): Promise<PushResult> {
  await hearOfAccess(root)
  const having = havingForSteps(root)
  const push = await pushWithMerge(root, runtime, { reach, mayTell: true, having })
  if (push.ok || push.unreachable || !push.projectUnknown || (await goneOnVault(root))) return push
  if ((await readPosition(root))?.branchName === 'main') {
    const main = await projectProtect(root)
    if (main.ok && main.protected && main.you === false) return { ...push, mainProtected: true }
  }
  await having(() => kelmTransfer(root, ['sync']))
  return pushWithMerge(root, runtime, { having })
}

/** The hub's refusal is remembered for minutes, and somebody who was let on the project meanwhile pushes at once. */
async function hearOfAccess(root: string): Promise<void> {
  const repository = repoIdAt(root)
  if (!repository || !mintRefused(repository)) return
  const { live, rung } = await myRung(root)
  if (live && rung) forgetVaultJwt(repository)
}

async function sentOutcome(
  root: string,
  runtime: ProjectRuntime,
  push: PushResult,
  wasOwed: boolean,
): Promise<PushOutcome> {
  await afterPush(root, runtime, push)
  const aside = push.nothingToSend ? await olderHistoryWords(root) : undefined
  clearRemoteGone(root)
  const sentOthers = await sendOtherBranches(root)
  const outcome = push.merged
    ? 'merged'
    : push.fastForwarded
      ? 'fast-forwarded'
      : push.nothingToSend && sentOthers.length === 0
        ? 'nothing'
        : 'sent'
  const save = push.accepted ? (push.save ?? (await readPosition(root))?.revision.toLowerCase()) : undefined
  if (save) markPendingVerdict(root, { save, at: Date.now() })
  else if (!push.nothingToSend) markPendingVerdict(root, null)
  // Whoever settled a clash here meanwhile was told that it goes up after this.
  const isOwedSince = !wasOwed && runtime.pushPending === true
  const isOwed = (await noteSent(root, push)) && (isOwedSince || recordAt(root)?.autoPush === true)
  if (isOwed) runtime.pushPending = true
  else endOwedPush(runtime)
  return {
    ok: true,
    changed: outcome !== 'nothing',
    outcome,
    ...(outcome === 'nothing' ? { pushed: 0 } : {}),
    sent: push.sent,
    ...(sentOthers.length > 0 ? { branches: sentOthers } : {}),
    ...(save ? { accepted: true, save } : {}),
    ...(aside ? { aside } : {}),
    detail: outputLines(push.out).slice(-3).join(' | ').slice(0, 240),
  }
}

/** A push that may bring the named erased files back into the vault's history. */
export async function bringBackNow(root: string, paths: readonly string[]): Promise<PushOutcome> {
  const wanted = [...new Set(paths.map(path => pathInProject(String(path))))].filter(path => path !== '')
  if (wanted.length === 0) {
    const error = 'which file? name the path the vault said it brings back'
    return { ok: false, changed: false, outcome: 'failed', error }
  }
  return bringingBack(root, withVersions(root, wanted), () => pushNow(root))
}
