import { computed, effect, signal } from '@preact/signals'
import { type Save, velloran } from '../bridge.ts'
import { count, size } from '../counts-and-sizes.ts'
import { nameOf } from '../paths.ts'
import { authorsOf, listed } from '../people-names.ts'
import { sayAloud } from '../read-aloud.ts'
import { sentence } from '../reword-refusals.ts'
import { action, actionHere, forgetUnreached, messageOf } from './button-action.ts'
import { changed, clashes, leftOut, refreshChanges } from './changes.ts'
import { onceMore } from './in-turn.ts'
import { asideTold } from './just-done.ts'
import { kept } from './kept.ts'
import { project } from './place.ts'
import { current, ofProject, refreshProjects, take, tellOf } from './projects.ts'
import { sure } from './question.ts'
import { isGuest, signIn } from './sign-in.ts'
import { newest, refreshTime } from './time-line.ts'

type Standing = Awaited<ReturnType<typeof velloran.vaultFreshness>>

/** How the open project stands against the cloud; undefined until it was asked. */
export const standing = signal<Standing | undefined>()
/** Set for whoever may look at the open project, and send nothing to it. */
export const onlyReads = signal(false)
/** Nothing can be sent to it nor got from it; the note on that says why. */
export const isKeptOff = () => standing.value?.error?.startsWith('The cloud does not open this project to you') === true
/** Saves of others that are not here yet. */
export const incoming = signal<Save[]>([])

/** Asks the cloud. Nothing tells of others' saves by itself. */
export const checkCloud = onceMore(() =>
  ofProject(
    async at => {
      const found = await velloran
        .vaultFreshness(at)
        .catch((error): Standing => ({ ...NOT_KNOWN, error: messageOf(error) }) as Standing)
      const rows = found.behind > 0 ? await savesThere(at) : []
      return { found, rows }
    },
    ({ found, rows }) => {
      standing.value = found
      void refreshRights()
      incoming.value = rows
    },
  ),
)

const refreshRights = onceMore(() =>
  ofProject(
    at => velloran.vaultMyRung(at),
    me => void (onlyReads.value = me.ok && me.rung === 'read'),
  ),
)

/** After how long the cloud is asked again that was silent, or failed. */
const SOON_MS: Record<string, number> = { offline: 5000, failed: 15_000 }

/** Asks whenever that may have changed. */
export function followCloud(): void {
  // Velloran makes saves by itself, others send theirs, and a terminal may do both, or delete the project in the cloud.
  const moved = computed(() => {
    const { incoming: rows, unpushedAt, lastPush, branchList, vaultAt, remoteGoneAt } = current.value ?? {}
    const there = [rows?.[0]?.sha, rows?.length, unpushedAt, lastPush?.at, vaultAt, remoteGoneAt]
    return [newest.value?.signature, branchList?.current, ...there].join()
  })
  effect(() => {
    if (moved.value && newest.peek()) void checkCloud()
  })
  // A cloud that is silent may be back in a moment.
  effect(() => {
    const soon = SOON_MS[standing.value?.state ?? '']
    if (soon && !document.hidden) setTimeout(checkCloud, soon)
  })
}

/** A save made here waits to be sent, also in the moment before the cloud was asked again. */
export function noteSaved(): void {
  const known = standing.peek()
  if (known && !current.peek()?.autoPush) standing.value = { ...known, ahead: known.ahead + 1 }
}

const LOOKS = 6
const LOOK_MS = 400
/** Velloran has looked again by itself since anything newer came. */
const KNOWN_MS = 60_000

/** While Velloran itself asks the vault, it answers with what it knew before: then there is more to hear soon. */
async function savesThere(at: string): Promise<Save[]> {
  for (let look = 1; ; look++) {
    const answer = await velloran.vaultCheckRemote(at, KNOWN_MS).catch(() => undefined)
    if (!answer?.ok) return []
    if (answer.incoming.length > 0 || look === LOOKS) return answer.incoming
    await new Promise(later => setTimeout(later, LOOK_MS))
  }
}

const NOT_KNOWN = { state: 'failed', behind: 0, ahead: 0 }

/** How many bytes the saves have that are on their way here, once that is known. */
export const coming = signal<number | undefined>()

async function weigh(at: string, saves: readonly Save[]): Promise<void> {
  coming.value = undefined
  const weights = await Promise.all(saves.map(({ signature }) => velloran.vaultRevisionBytes(at, signature)))
  const known = weights.flatMap(one => (one.ok ? one.bytes : []))
  if (get.busy.peek() && known.length > 0) coming.value = known.reduce((sum, bytes) => sum + bytes)
}

/** Gets what others sent. */
export const get = actionHere(async () => {
  const at = project.peek()
  if (at === undefined) return undefined
  const came = incoming.peek()
  void weigh(at, came).catch(() => {})
  const many = standing.peek()?.behind ?? 0
  const pulled = await askedIfLarge(async yes => {
    const { pulled, ...state } = await velloran.vaultSyncNow(at, { yes })
    take(state)
    return pulled
  })
  await afterwards()
  const told = [pulled.obeyed, pulled.letIn, pulled.keptOut, pulled.aside, pulled.leftOut]
  const news = told.map(more => more && sentence(more))
  tellOf(at, pulled.ok && came.length > 0 && `Here now: ${count(many, 'save')} from ${authorsOf(came)}.`, ...news)
  return orChoose(pulled)
})

/** What is typed into a file in two versions is saved as somebody chooses one, and by no button before. */
export function orChoose<Answer extends { ok: boolean; error?: string }>(answer: Answer): Answer {
  const open = clashes.peek().map(({ path }) => path)
  const isOnlyThere = open.length > 0 && changed.peek()?.length === 0
  if (answer.ok || !isOnlyThere || !/\bsave (?:first|and push first)\b/i.test(answer.error ?? '')) return answer
  return { ...answer, error: `choose first which version of ${listed(open.map(nameOf), 'files')} stays` }
}

/** Gets something. Where that is more than the settings let come unasked, the person is asked whether to get it. */
export async function askedIfLarge<Answer extends object>(get: (yes: boolean) => Promise<Answer>): Promise<Answer> {
  const at = project.peek()
  const answer = await get(false)
  const { code, bytes } = answer as { code?: string; bytes?: number }
  if (code !== 'over_limit') return answer
  const text = 'The settings say to ask before so large a download.'
  const isMeant = at === project.peek() && (await sure(`Get ${size(bytes) || 'all of it'}?`, text, 'Get it'))
  return isMeant ? get(true) : { ...answer, error: 'canceled' }
}

/** Sends the saves; the first time, it makes the project's copy in the cloud. */
export const send = actionHere(async () => {
  const at = project.peek()
  if (at === undefined) return undefined
  const sent = current.peek()?.vaultAt ? await push(at) : await publish(at)
  await afterwards()
  if (sent.ok) sayAloud('Everything is sent.')
  if ('aside' in sent && sent.aside) tellOf(at, sentence(sent.aside))
  return sent
}, maySend)

/** Asks before more goes to the cloud than the person chose to save, or others can open the project again. */
async function maySend(): Promise<boolean> {
  const { name, vaultAt, cloudDeletedUntil = 0 } = current.peek() ?? {}
  if (vaultAt) return true
  if (cloudDeletedUntil > Date.now()) {
    const text = 'It was deleted there. Once it is back, all who could open it can do so again.'
    return sure(`Bring the copy of ${name} in the cloud back?`, text, 'Bring it back')
  }
  if (isGuest.peek()) {
    const text =
      'It goes to the computer of whoever invited you. What is yours alone is better sent from your own cloud.'
    if (!(await sure(`Send ${name} there?`, text, 'Send it'))) return false
  }
  // Where there is no save yet, one of all files is made.
  const left = newest.peek() ? 0 : leftOut.peek().size
  const text = `There is no save yet, so all of it is saved and sent, with ${count(left, 'file')} that you left out.`
  return left === 0 || sure(`Send all of ${name}?`, text, 'Send it')
}

async function push(at: string) {
  const { pushed, ...state } = await velloran.vaultPushNow(at)
  take(state)
  // The sign-in may have ended long after the project was first sent.
  if (pushed.ok || pushed.code !== 'signed_out' || !(await signIn())) return pushed
  const again = await velloran.vaultPushNow(at)
  take(again)
  return again.pushed
}

async function publish(at: string) {
  if ((current.peek()?.cloudDeletedUntil ?? 0) > Date.now()) {
    const back = await velloran.vaultRestoreFromVault(at)
    return back.ok ? push(at) : back
  }
  const published = await velloran.vaultPublishHosted(at, {})
  if (!('needsSignIn' in published)) return published
  const signedIn = await signIn()
  return signedIn ? velloran.vaultPublishHosted(at, {}) : { ok: false, error: 'canceled' }
}

// What stood in the way may be in a newer save by now, whoever made it, and is nothing to another line.
let last: string | undefined
effect(() => {
  const now = newest.value && `${newest.value.signature} ${current.value?.branchList?.current}`
  // Where none was known yet, another project was opened.
  if (last && now && now !== last) forgetRefused()
  last = now
})

// What a cloud refused that could not answer is no news any more once it can.
const isSilent = computed(() => ['offline', 'failed'].includes(standing.value?.state ?? ''))
effect(() => {
  if (isSilent.value) return
  forgetRefused()
  forgetUnreached()
})

// Velloran tries again by itself to send what could not be sent.
const isSent = computed(() => !isSilent.value && standing.value?.ahead === 0)
effect(() => void (isSent.value && send.forget()))

// The note on who is kept off a project says it better, and has the ways on.
effect(() => {
  if (isKeptOff() && (get.refused.value || send.refused.value)) forgetRefused()
})

function forgetRefused(): void {
  get.forget()
  send.forget()
}

async function afterwards(): Promise<void> {
  await Promise.all([refreshProjects(), refreshChanges(), refreshTime(), checkCloud()])
}

export function forgetSending(): void {
  standing.value = undefined
  onlyReads.value = false
  incoming.value = []
  forgetRefused()
}

/** How far sending is; the sizes are texts of the engine's. */
type Progress = { phase: string; complete?: number; count?: number; bytesDone?: string; bytesTotal?: string }

const ENDS = ['sent', 'done', 'failed']

/** The saves on their way, by project. A page that is loaded anew goes on with them. */
const onTheWay = kept<Record<string, Progress>>('sending', {})

/** Set while saves of the open project are on their way, whoever sends them. */
export const progress = computed(() => onTheWay.value[project.value ?? ''])

export function followProgress(): void {
  const hear = (event: Progress & { path: string }) => {
    const { [event.path]: _, ...others } = onTheWay.peek()
    const hasEnded = ENDS.includes(event.phase)
    onTheWay.value = hasEnded ? others : { ...others, [event.path]: event }
    if (hasEnded && event.path === project.peek()) void checkCloud()
  }
  velloran.onPushProgress(hear)
  velloran.onPublishProgress(hear)
  dropEnded(onTheWay.peek())
}

/** What ended while there was no page was told to nobody. */
function dropEnded(before: Record<string, Progress>): void {
  const stop = velloran.onVaultTransfers(running => {
    if (running > 0) return
    stop()
    const now = Object.entries(onTheWay.peek())
    onTheWay.value = Object.fromEntries(now.filter(([path, event]) => event !== before[path]))
  })
}

/** Set while the copy here has the project's history and none of its files: how much there is to get. */
export const toGet = signal<{ bytes: number | null } | undefined>()

export const refreshHoldings = onceMore(async () => {
  toGet.value = undefined
  if (!current.peek()?.vaultAt) return
  await ofProject(
    at => velloran.vaultCopyHolds(at),
    found => void (toGet.value = found.ok && found.none ? { bytes: found.toGet } : undefined),
  )
})

/** Brings the files of the newest save here. */
export const getFiles = actionHere(async () => {
  const at = project.peek()!
  const answer = await askedIfLarge(yes => velloran.vaultTakeDownload(at, { kind: 'latest' }, { yes }))
  await Promise.all([refreshHoldings(), refreshChanges()])
  tellOf(at, asideTold(answer), answer.leftOut && sentence(answer.leftOut))
  return answer
})

const LOOK_AGAIN_MS = 500

// How far they are stands with the project.
effect(() => {
  if (!get.busy.value && !getFiles.busy.value) return
  const looks = setInterval(refreshProjects, LOOK_AGAIN_MS)
  return () => clearInterval(looks)
})

/** Brings one file or folder here that lies only in the cloud. */
export const getHere = action(async (path: string) => {
  const at = project.peek()!
  const answer = await askedIfLarge(yes => velloran.vaultGetPaths(at, [path], { yes }))
  tellOf(at, asideTold(answer))
  return answer
})
