import { kelm, kelmTransfer } from '../../engine/kelm.ts'
import { kelmRows, lastOutputLine, outputLines } from '../../engine/output/output-lines.ts'
import { type PushRun, pushRun, sentSoFar } from '../../engine/output/push-output.ts'
import { cutOffUnreached } from '../../engine/transfers.ts'
import { repoIdAt } from '../../engine/vault-paths.ts'
import { noteUpToDate } from '../../history/incoming.ts'
import { type Position, readPosition, readPositionNow } from '../../history/position.ts'
import { localRevision } from '../../history/synced-mark.ts'
import { vaultReachable } from '../../projects/wait-for-cloud.ts'
import { holdingCopy } from '../../turns/holding-copy.ts'
import { tellPushProgress } from '../../turns/progress.ts'
import type { ProjectRuntime } from '../../turns/runtime.ts'
import { detectConflict, type WaitingClash } from '../clashes/merging/detect-conflict.ts'
import { markPending } from './accepted-push.ts'
import { type SyncOptions, type SyncResult, syncOnce, transferBegins } from './sync-once.ts'

/** How often one push syncs and tries again. */
const PUSH_ROUNDS = 3

const KEPT_FROM_YOU =
  'This branch starts at saves of its parent that the vault does not have, and the parent does not take them from you (it is protected, or its actions must pass first). Get up to date with it (`quarn pull` on it), make the branch again from there, and push the branch.'
/** A clash is settled only where the copy stands on that branch. */
const PARENT_CLASHES =
  'This branch began on saves that clash with the vault: switch to the branch it began on, push that one, then come back and push this.'

/** Others' saves come in only where the copy stands on their branch. */
const WENT_ELSEWHERE = 'others had sent saves, too, and this copy went elsewhere before it could get them: send again'

export type PushResult = PushRun & {
  /** A sync during the push merged. */
  merged?: boolean
  /** It met a clash that waits for the person. */
  clash?: WaitingClash
  unreachable?: boolean
  /** What a sync during the push told of files in its way. */
  aside?: string | undefined
  /** Not pushed: the sign-in that asked for it has ended. */
  waiting?: boolean
  /** Not pushed yet: other saves of this copy are being sent. */
  afterAnother?: boolean
  /** Why the branch that this one began on did not go there first, and what to do. */
  parentStays?: string
}

/** Has the copy for a step that moves it. No answer when it was not to be had. */
type Having = <Answer extends object>(step: () => Promise<Answer>) => Promise<Answer | undefined>

/**
 * For a push that does not have the copy while saves are sent: others save meanwhile, however long that takes. Where its person
 * goes to another branch or an earlier save meanwhile, it is left there.
 */
export function havingForSteps(root: string): Having {
  const began = readPosition(root)
  return async step => {
    const had = await holdingCopy(root, async () => {
      const isElsewhere = wentElsewhere(await began, await readPositionNow(root))
      return { answer: isElsewhere ? undefined : await step() }
    })
    return had?.answer
  }
}

function wentElsewhere(began: Position | null, now: Position | null): boolean {
  if (!began || !now) return false
  const wasBack = began.revision !== began.tip && now.revision === began.revision
  return now.branchName !== began.branchName || (now.revision !== now.tip && !wasBack)
}

export type PushOptions = Pick<SyncOptions, 'reach' | 'mayTell'> & {
  /** Whoever has the copy gives none. */
  having?: Having
}

/** Sends the copy's saves, merging with what the vault's branch got meanwhile. */
export async function pushWithMerge(
  root: string,
  runtime: ProjectRuntime,
  { reach = vaultReachable(root), mayTell, having = step => step() }: PushOptions = {},
): Promise<PushResult> {
  const getOthers = () =>
    having(async () => {
      const sync = await syncOnce(root, { mayTell })
      return { sync, clash: sync.merged || !sync.ok ? await detectConflict(root, runtime) : undefined }
    })
  transferBegins(root, repoIdAt(root))
  tellPushProgress({ path: root, phase: 'sending' })
  const outOfReach = (push: PushRun): PushResult => {
    tellPushProgress({ path: root, phase: 'failed', error: 'the vault is out of reach' })
    return { ...push, unreachable: true }
  }
  let push: PushResult = await pushOnce(root, reach)
  // The engine may give a silent vault up just before the look for it does.
  if (push.unreachable || (!push.ok && push.vaultBusy && !(await reach))) return outOfReach(push)

  let merged = false
  let notSynced: SyncResult | undefined
  let aside: string | undefined
  for (let round = 0; round < PUSH_ROUNDS && !push.ok && (push.behind || push.mergeHere); round++) {
    const got = await getOthers()
    if (!got) push = pushRun({ ok: false, out: WENT_ELSEWHERE })
    if (!got) break
    const { sync, clash } = got
    if (sync.staysBack) break
    merged ||= sync.merged
    aside ??= sync.aside
    if (clash?.found === 'waiting') {
      tellPushProgress({ path: root, phase: 'failed', error: 'a clash to settle first' })
      return { ...pushRun({ ok: false, out: sync.out }), clash, aside }
    }
    notSynced = sync.ok ? undefined : sync
    if (notSynced?.edits) break
    if (!notSynced?.unreachable) push = await pushOnce(root)
    if (notSynced?.unreachable || push.unreachable) return outOfReach(push)
  }
  // Why the copy stays behind tells more than that it does.
  if (!push.ok && notSynced) push = pushRun({ ok: false, out: `${push.out.trimEnd()}\n${notSynced.out}` })
  if (!push.ok && push.lacksParent) push = await pushAfterParents(root, push)

  tellPushProgress(
    push.ok
      ? { path: root, phase: 'sent' }
      : { path: root, phase: 'failed', error: lastOutputLine(push.out, 300) ?? 'the push failed' },
  )
  if (push.ok && merged) noteUpToDate(root)
  // The vault's merge is a save that this copy lacks: stand on it before the next one is made here.
  if (push.fastForwarded && !push.accepted) aside ??= (await getOthers().catch(() => undefined))?.sync.aside
  if (push.accepted) await having(async () => ({ marked: markPending(root, push.save ?? (await localRevision(root))) }))
  return { ...push, merged, aside }
}

function pushOnce(root: string, reach?: Promise<boolean>): Promise<PushResult> {
  return pushBy(root, ['push'], reach)
}

async function pushBy(root: string, verb: string[], reach?: Promise<boolean>): Promise<PushResult> {
  const cutOff = cutOffUnreached(reach, 'push', () => vaultReachable(root, Date.now()))
  const run = await kelmTransfer(root, [...verb, '--fast-forward-merge'], {
    signal: cutOff.signal,
    onLine: line => {
      cutOff.hear(line)
      pushProgressLine(root, line)
    },
  }).finally(cutOff.end)
  return { ...pushRun(run), ...(!run.ok && cutOff.signal.aborted && { unreachable: true }) }
}

async function pushAfterParents(root: string, refused: PushRun): Promise<PushResult> {
  const parents = await pushParents(root)
  const push = parents.ok ? await pushOnce(root) : refused
  const parentStays = parents.kept ? KEPT_FROM_YOU : parents.clashes ? PARENT_CLASHES : undefined
  const notes = [...parents.notes, ...(parentStays ? [parentStays] : [])]
  return {
    ...pushRun({ ok: push.ok, out: [push.out.trimEnd(), ...notes].join('\n') }),
    ...(parentStays && { parentStays }),
  }
}

const PARENTS_MOST = 4

type ParentsPushed = {
  ok: boolean
  /** What went wrong on the way, for the push's output. */
  notes: string[]
  /** A parent branch takes no saves from this person. */
  kept: boolean
  /** A parent branch clashes with the vault. */
  clashes: boolean
}

const NO_PARENTS_PUSHED: ParentsPushed = { ok: false, notes: [], kept: false, clashes: false }

/** Pushes the branch that a branch started from, when the vault lacks its saves, and that one's own parent first. */
async function pushParents(root: string, branch?: string, depth = 0): Promise<ParentsPushed> {
  if (depth >= PARENTS_MOST) return NO_PARENTS_PUSHED
  const info = await kelm(root, ['--json', 'branch', 'info', ...(branch ? [branch] : [])], {
    offline: true,
  })
  const parent = String(kelmRows<{ parent?: unknown }>(info.out, 'branchInfo')[0]?.parent ?? '')
  if (!/^[0-9a-f]+$/i.test(parent) || /^0+$/.test(parent)) {
    const [said = 'nothing'] = outputLines(info.out)
    return { ...NO_PARENTS_PUSHED, notes: [`no parent branch read (${said.slice(0, 160)})`] }
  }

  let push = await pushBranch(root, parent)
  let above: ParentsPushed = { ...NO_PARENTS_PUSHED, ok: true }
  if (!push.ok && push.lacksParent) {
    above = await pushParents(root, parent, depth + 1)
    if (above.ok) push = await pushBranch(root, parent)
  }
  if (push.ok) return above
  return {
    ok: false,
    notes: [...above.notes, `the parent branch's push: ${lastOutputLine(push.out, 200) ?? 'failed'}`],
    kept: above.kept || push.parentRefuses,
    clashes: above.clashes || push.mergeHere,
  }
}

/** Sends a branch that the copy need not stand on, by its id or name. */
export function pushBranch(root: string, id: string): Promise<PushRun> {
  return pushBy(root, ['branch', 'push', id])
}

/** Tells the progress that one line of the engine's output holds. */
function pushProgressLine(root: string, line: string): void {
  const sent = sentSoFar(line)
  if (sent) tellPushProgress({ path: root, phase: 'sending', ...sent })
}
