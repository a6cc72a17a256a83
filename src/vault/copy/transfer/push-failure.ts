import { basename } from 'node:path'
import { within } from '../../../base/time-limit.ts'
import { accountSummary } from '../../cloud/account-summary.ts'
import { currentShareCredential } from '../../cloud/credential.ts'
import {
  notOnItWords,
  REMOTE_GONE,
  SIGNED_OUT,
  SIGNED_OUT_WORDS,
  UNREACHABLE,
  VAULT_BUSY,
} from '../../cloud/no-cloud-words.ts'
import { checkSignIn, mintRefused } from '../../cloud/vault-tokens.ts'
import { cutKelm } from '../../engine/output/error-words.ts'
import { lastOutputLine } from '../../engine/output/output-lines.ts'
import type { PushRun } from '../../engine/output/push-output.ts'
import { repoIdAt } from '../../engine/vault-paths.ts'
import { myRung, type Rung } from '../../projects/access.ts'
import { goneOnVault, markRemoteGone, takenDownReason, whyGone } from '../../projects/gone-on-vault.ts'
import { projectOf, projectsNow } from '../../projects/projects-file.ts'
import { unreachableWhy, vaultReachable } from '../../projects/wait-for-cloud.ts'
import type { ProjectRuntime } from '../../turns/runtime.ts'
import { erasedComingBack } from './erased-coming-back.ts'
import { saveFirstWords } from './files-in-the-way.ts'
import type { PushResult } from './push-with-merge.ts'

/** How a push ended. */
export type PushOutcome = {
  ok: boolean
  /** Saves were sent. */
  changed: boolean
  outcome:
    | 'unpublished'
    | 'busy'
    | 'unreachable'
    | 'refused'
    | 'gone'
    | 'conflict'
    | 'failed'
    | 'merged'
    | 'fast-forwarded'
    | 'nothing'
    | 'sent'
  code?: string
  /** How many saves the vault lacked; absent when the engine did not say. */
  pushed?: number
  sent?: { fragments: number; bytes: number }
  /** The other branches whose saves went along. */
  branches?: string[]
  /** The vault took the push and merges it later; `save` is the one to hear of. */
  accepted?: boolean
  save?: string
  detail?: string
  /** With `rung_too_low`: what this person may do instead. */
  rung?: 'read' | null
  manages?: boolean
  conflictFiles?: string[]
  /** Tells where files went that lay here, shared no more, where others' have come now. */
  aside?: string
  /** The erased files that a save would bring back. */
  paths?: string[]
  /** The sentence for the person. */
  error?: string
}

/** The cloud's keys begin like this, a sign-in's tokens do not. */
const ACCESS_KEY = /^[a-z]{3}_/i

const UNREACHABLE_PUSH =
  'The vault cannot be reached from this machine right now, so nothing was sent. Your saves are kept here and go up with the next push once the network is back.'
const NOTHING_TO_SEND = 'The vault cannot be reached from this machine right now, and there was nothing to send.'
const VAULT_BUSY_PUSH = 'The vault could not take this push just now. Your saves are kept here; try again shortly.'
const MAIN_PROTECTED_WORDS =
  'main is protected on this project: only the people and badges it names push or merge there. Your saves stay here; put them on a branch of your own (`quarn branch <project> new <name>`, `quarn branch <project> switch <name>`, then push), and someone who may push main merges it.'
const KEY_ONLY_READS =
  'This key can read this project but not push to it: it was made without project:write. Your saves stay on this machine; push with a key that has project:write.'
const BADGE_ONLY_READS =
  'You can read this project but not push to it: your badge in its team only reads. Your saves stay on this machine; an admin of the team can change your badge.'

/** What a push that failed means, and what to do. `known`: what the person may do on the project, as far as is known. */
export async function pushFailure(
  root: string,
  runtime: ProjectRuntime,
  push: PushResult,
  known: Rung,
): Promise<PushOutcome> {
  const mayNot = await refusedPerson(root, known)
  if (mayNot) return mayNot
  if (push.clash) {
    const { files, words } = push.clash
    return { ok: false, changed: false, outcome: 'conflict', conflictFiles: files, error: words }
  }
  // Before the vault's words, as a file that stands in the way may be called like any of them.
  const first = (await saveFirstWords(root, push.edits)) ?? push.parentStays
  if (first) {
    runtime.pushPending = true
    return { ok: false, changed: false, outcome: 'failed', error: first }
  }
  const refusal = await pushRefusal(root, push)
  if (refusal) return { ok: false, changed: false, ...refusal }
  runtime.pushPending = true
  if (push.vaultBusy) {
    const detail = push.out.slice(-600)
    return { ok: false, changed: false, outcome: 'failed', code: VAULT_BUSY, error: VAULT_BUSY_PUSH, detail }
  }
  if (push.staleToken && currentShareCredential() === '') {
    const error = 'sign in first: `quarn auth login`'
    return { ok: false, changed: false, outcome: 'failed', code: SIGNED_OUT, error }
  }
  const wall = await pushFailedAtWall(root, push)
  if (wall) return { ok: false, changed: false, outcome: 'refused', error: wall }
  return { ok: false, changed: false, outcome: 'failed', error: engineWhy(push, -240) || 'push failed' }
}

/** The engine's words for it. Why nothing could be merged here stands behind the vault's line that it has to be. */
function engineWhy(push: PushRun, start: number, end?: number): string {
  return cutKelm((push.mergeHere && lastOutputLine(push.out, 240)) || push.out, start, end)
}

/** Whether the push failed because this person, or their account, may not push at all. */
async function refusedPerson(root: string, known: Rung): Promise<PushOutcome | undefined> {
  const role = known.local || known.live ? known : await myRung(root)
  const refused = { ok: false, changed: false, outcome: 'refused' } as const
  if (role.live && !role.local && role.rung !== 'write') {
    const { rung, manages } = role
    const name = basename(root)
    const reader = `push needs write on ${name}, and you are a reader${manages ? ' who manages it' : ''}. Nothing was attempted; ask whoever runs the project.`
    return { ...refused, code: 'rung_too_low', rung, manages, error: rung === null ? notOnItWords(name) : reader }
  }
  const wall = await wallRefusal(root)
  return wall ? { ...refused, error: wall } : undefined
}

/** The answer to a push without a way to the vault. */
export function unreachablePush(root: string, runtime: ProjectRuntime): PushOutcome {
  const waits = projectOf(projectsNow(), root)?.unpushedAt !== undefined
  if (waits) runtime.pushPending = true
  const error = waits ? UNREACHABLE_PUSH : NOTHING_TO_SEND
  const detail = unreachableWhy(root)
  return { ok: false, changed: false, outcome: 'unreachable', code: UNREACHABLE, error, detail }
}

type Refusal = Omit<PushOutcome, 'ok' | 'changed'>

/** Who or what refused a push that trying again would not bring through. */
async function pushRefusal(root: string, push: PushRun): Promise<Refusal | undefined> {
  const refusal = (await refusedByRules(root, push)) ?? (await refusedByCloud(root, push))
  if (refusal || !push.mayNotPush) return refusal
  const error = ACCESS_KEY.test(currentShareCredential()) ? KEY_ONLY_READS : BADGE_ONLY_READS
  return { outcome: 'refused', code: 'no_write', error }
}

/** What the project's own rules refuse. */
async function refusedByRules(root: string, push: PushRun): Promise<Refusal | undefined> {
  const { requiredActions: actions, broughtBack: erased, mainProtected, notAllowed, out } = push
  if (notAllowed) {
    // Where a branch had to go first, more stands before it.
    const error = out.slice(out.lastIndexOf('not sent:')).trim()
    return { outcome: 'refused', code: 'not_confirmed', error }
  }
  if (actions !== undefined) {
    const error = `main takes a save only once its required actions have passed: ${actions}. Your saves stay here; push them to a branch, let the actions pass there (\`quarn runs\`), then bring them to main.`
    return { outcome: 'refused', code: 'required_actions', error }
  }
  if (erased) return { outcome: 'refused', code: 'obliterated', ...(await erasedComingBack(root, erased)) }
  if (mainProtected) return { outcome: 'refused', code: 'main_protected', error: MAIN_PROTECTED_WORDS }
  return undefined
}

/** What the state of the sign-in or of the cloud copy refuses. */
async function refusedByCloud(root: string, push: PushRun): Promise<Refusal | undefined> {
  if ((await checkSignIn()) === false) return { outcome: 'refused', code: SIGNED_OUT, error: SIGNED_OUT_WORDS }
  const takenDown = await takenDownReason(root, push.takenDown)
  if (takenDown) return { outcome: 'refused', code: 'taken_down', error: takenDown }
  const maybeGone = push.goneFromVault || (push.staleToken && mintRefused(repoIdAt(root) ?? ''))
  if (!maybeGone || !(await goneOnVault(root))) return undefined
  markRemoteGone(root)
  return { outcome: 'gone', code: REMOTE_GONE, error: await whyGone(root), detail: push.out.slice(-600) }
}

/** Said of a save made here while the vault is away. */
export const UPLOADS_LATER = 'saved here, uploads when the vault is reachable'

/** The status words of a save made here whose push did not go through. */
export async function pushFailDetail(root: string, push: PushResult): Promise<string> {
  if (push.afterAnother) return 'saved here, and goes up after what is being sent now'
  const said = push.out.replace(/\s+/g, ' ').trim()
  if (!(await vaultReachable(root))) return UPLOADS_LATER
  if (said === '') return 'saved here, the upload did not go through'
  const first = await saveFirstWords(root, push.edits)
  if (first) return `saved here, and not sent yet: ${first}`
  const refusal = push.parentStays ?? (await pushRefusal(root, push))?.error
  if (refusal) return refusedWords(refusal)
  if (push.vaultBusy) return 'saved here; the vault could not take it just now, and it goes up on the next try'
  const wall = await pushFailedAtWall(root, push)
  if (wall) return refusedWords(wall)
  if (push.connectionLost) return UPLOADS_LATER
  return refusedWords(engineWhy(push, 0, 200))
}

function refusedWords(why: string): string {
  return `saved here, but the upload was refused: ${why}`
}

/** The push has failed already, and the copy is held until its answer. */
const ACCOUNT_WAIT_MS = 8000

/** The account's own sentence when it may not push now, or null. Never throws. */
async function wallRefusal(root: string): Promise<string | null> {
  try {
    const account = await within(accountSummary(0, repoIdAt(root) ?? undefined), ACCOUNT_WAIT_MS)
    if (!account?.ok || !account.signedIn || account.push?.allow !== false) return null
    return account.push.reason ?? 'refused by the hosting wall'
  } catch {
    return null
  }
}

/** The refusal behind a failed push: another free account on this computer, or the account's allowance. */
export async function pushFailedAtWall(root: string, push: PushRun): Promise<string | null> {
  return push.otherAccount ?? (push.mayBeAccount ? wallRefusal(root) : null)
}
