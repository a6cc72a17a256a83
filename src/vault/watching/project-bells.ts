import { words } from '../../base/json-of.ts'
import { isBusyStatus } from '../cloud/ask-cloud.ts'
import { type BellMessage, type Doorbell, GONE_MS, openDoorbell, projectBell } from '../cloud/bell-connection.ts'
import { UNREACHABLE, VAULT_BUSY } from '../cloud/no-cloud-words.ts'
import { foreignAddressRefusal } from '../cloud/origins.ts'
import { syncNow } from '../copy/moves/pull.ts'
import { pendingMarked } from '../copy/transfer/accepted-push.ts'
import { noteVerdictRing } from '../copy/transfer/push-verdict.ts'
import { forgetHistory } from '../engine/copy-memos.ts'
import { tellLiveChanged } from '../engine/tree-changes.ts'
import { vaultBaseFor } from '../engine/vault-address.ts'
import { repoIdAt } from '../engine/vault-paths.ts'
import { refreshIncomingOnceFree } from '../history/incoming.ts'
import { isGoneBack, readPosition, readPositionNow } from '../history/position.ts'
import { vaultBranch } from '../history/read-branches.ts'
import { readSaves } from '../history/read-saves.ts'
import { localFiles } from '../never-share/local-walk.ts'
import { goneOnVault, markRemoteGone } from '../projects/gone-on-vault.ts'
import type { ProjectRecord } from '../projects/project-record.ts'
import { isPublished, projectOf, projectsNow, sendsBySelf } from '../projects/projects-file.ts'
import { isServiceLinked } from '../service-calls/service-process.ts'
import { applyTagRing, type Refreshed } from '../tags/refresh-tags.ts'
import { tagIO } from '../tags/tag-link.ts'
import { postsNotSent, sendWaitingPosts } from '../team/outbox.ts'
import { isTaken } from '../turns/holding-copy.ts'
import { runtime } from '../turns/runtime.ts'
import { pushRetryAfter } from './retry-pushes.ts'
import { watches } from './watch-tree.ts'

/** A project's bell. It is here before its socket is, which asks at once whether it is still wanted. */
type Bell = { repository: string; socket?: Doorbell }

const bells = new Map<string, Bell>()

/** Opens the socket on which the vault tells a project's news, when the project is to have one. */
export function startDoorbell(root: string): void {
  const repository = repoIdAt(root)
  // Published anew, also by another process, the project has another cloud copy, with news of its own.
  if (bells.has(root) && bells.get(root)?.repository !== repository) stopDoorbell(root)
  if (bells.has(root) || !watches.has(root) || isServiceLinked() || !isPublished(root)) return
  if (!repository || foreignAddressRefusal(vaultBaseFor(root), 'vault')) return
  const bell: Bell = { repository }
  bells.set(root, bell)
  bell.socket = openDoorbell({
    ...projectBell(repository),
    wanted: () => watches.has(root) && bells.get(root) === bell,
    onOpen: () => opened(root),
    onMessage: ring => heard(root, ring),
  })
}

export function stopDoorbell(root: string): void {
  const bell = bells.get(root)
  bells.delete(root)
  bell?.socket?.close()
}

/** How many projects this process hears on sockets of its own. */
export function openDoorbells(): number {
  return bells.size
}

export function stopAllDoorbells(): void {
  for (const root of [...bells.keys()]) stopDoorbell(root)
}

function opened(root: string): void {
  actOnRing(root, { kind: 'open' })
  void followOnOpen(root).catch(() => {})
  void sendPosts(root)
}

/** The vault can be reached again: what was written for the team's board meanwhile goes up. */
async function sendPosts(root: string): Promise<void> {
  try {
    const sent = await sendWaitingPosts(root)
    for (const line of sent ? postsNotSent(sent) : []) console.warn(`[board] ${root}: ${line}`)
  } catch (error) {
    console.warn(`[board] ${root}: posts wait on this computer: ${(error as Error).message}`)
  }
}

async function heard(root: string, ring: BellMessage): Promise<void> {
  if (ring.kind === 'gone') {
    bells.delete(root)
    setTimeout(startDoorbell, GONE_MS, root).unref()
  }
  const tags = await followRing(root, ring)
  if (!tags || tags.changed) actOnRing(root, ring)
  if (tags?.error) console.warn(`[tags] ${root}: the ring was not applied: ${tags.error}`)
}

const MOVES_HISTORY = new Set<unknown>(['head', 'branch-deleted', 'open'])
/** While no bell was open, anything may have changed. */
const LIVE = new Set<unknown>(['open', 'tags', 'claims', 'run', 'threads', 'presence'])

/** Acts on the vault's news of a project in a process that shows it, whoever heard them. */
export function actOnRing(root: string, ring: BellMessage): void {
  noteVerdictRing(root, ring)
  if (LIVE.has(ring.kind)) tellLiveChanged(root)
  if (ring.kind === 'gone') void noteGone(root)
  if (!MOVES_HISTORY.has(ring.kind)) return
  forgetHistory(root)
  void lookForSaves(root, ring).catch(() => {})
}

/** Somebody deleted the project in the cloud, or the vault had a bad moment. */
async function noteGone(root: string): Promise<void> {
  const askedAt = Date.now()
  if (await goneOnVault(root)) markRemoteGone(root, askedAt)
}

async function lookForSaves(root: string, { kind, head }: BellMessage): Promise<void> {
  const entry = runtime.get(root)
  if (!entry || (kind === 'head' && (await hasHead(root, words(head))))) return
  if (kind !== 'open' && !isTaken(entry)) entry.behindAt ??= Date.now()
  await refreshIncomingOnceFree(root)
}

/**
 * Brings a copy up to the vault's news, which only the process does that holds the project's socket. Of a ring of tags it
 * answers how they came in.
 */
export async function followRing(root: string, ring: BellMessage): Promise<Refreshed | undefined> {
  noteRingBefore(root, ring)
  if (ring.kind === 'head') syncOnRing(root, words(ring.save), words(ring.head))
  const repository = ring.kind === 'tags' && repoIdAt(root)
  if (!repository) return undefined
  return applyTagRing(tagIO(root, repository), ring, localFiles(root)).catch(tagsFailed)
}

export function tagsFailed({ message }: Error): Refreshed {
  return { ok: false, changed: false, version: 0, error: message }
}

/** A copy with more saves of its own that were not sent yet is synced once too often. */
const UNSENT_MOST = 200

type RingSync = {
  running: boolean
  again: boolean
  /** What the latest ring told that is not synced yet. */
  latest: { save?: string | undefined; head?: string | undefined }
  /** How many syncs in a row met a file that another program holds, which nobody tells when it lets go. */
  held: number
}

const syncs = new Map<string, RingSync>()
/** The head that the last ring told, by project and branch. */
const heardHeads = new Map<string, string>()
/** The next look at each vault that had no answer. Its socket may come and go many times meanwhile. */
const looks = new Map<string, NodeJS.Timeout>()

/** Syncs a project that follows the vault after its news. Any number of rings during a sync cause one more. */
export function syncOnRing(root: string, save?: string, head?: string): void {
  if (!sendsBySelf(root)) return
  const sync = syncs.get(root) ?? { running: false, again: false, latest: {}, held: 0 }
  syncs.set(root, sync)
  sync.latest = { save, head: isSaveId(head) ? head.toLowerCase() : undefined }
  if (sync.running) sync.again = true
  else void syncWhileRung(root, sync)
}

async function syncWhileRung(root: string, sync: RingSync): Promise<void> {
  sync.running = true
  do {
    sync.again = false
    const { save, head } = sync.latest
    sync.latest = {}
    try {
      if ((await hasHead(root, head)) || (await isGoneBack(root))) continue
      const { code } = await syncNow(root, save ? { ring: save } : head ? { ringHead: head } : undefined)
      sync.held = code === 'in_use' ? sync.held + 1 : 0
      if (sync.held > 0 || code === UNREACHABLE || code === VAULT_BUSY) lookLater(root, Math.max(1, sync.held))
    } catch (error) {
      console.warn(`[follow] ${root}: the ring's sync failed: ${(error as Error).message}`)
    }
  } while (sync.again)
  sync.running = false
}

/** Whether a copy stands on the vault's newest save already: one's own push rings back. */
async function hasHead(root: string, head: string | undefined): Promise<boolean> {
  // Until a sync has met the save that the vault accepted, others only fast-forward.
  if (!isSaveId(head) || pendingMarked(root)) return false
  const position = await readPositionNow(root)
  return position?.tip === head.toLowerCase() && position.revision === position.tip
}

/** A vault that has no answer now may have no other news for days. */
function lookLater(root: string, tries = 1): void {
  clearTimeout(looks.get(root))
  const look = setTimeout(() => void followOnOpen(root, tries + 1), pushRetryAfter(tries, false, false)!)
  looks.set(root, look.unref())
}

/** Starts a sync when the vault's branch moved on while no bell was open; answers whether it did. */
export async function followOnOpen(root: string, tries = 1): Promise<boolean> {
  try {
    const repository = repoIdAt(root)
    if (!repository || !sendsBySelf(root) || recordOf(root)?.remoteGoneAt) return false
    const position = await readPosition(root)
    if (!position?.branchId) return false
    const branch = await vaultBranch(repository, position.branchId).catch(() => undefined)
    if (!branch || isBusyStatus(branch.status)) lookLater(root, tries)
    const latest = branch?.latest
    if (!latest || latest === position.tip.toLowerCase()) return false
    if (await isInHistory(root, position.tip, latest)) return false
    console.info(
      `[follow] ${root}: the vault's head ${latest.slice(0, 12)} is past this copy's at the bell's (re)connect; syncing`,
    )
    syncOnRing(root)
    return true
  } catch {
    return false
  }
}

/**
 * Whether a save is among the newest that lead to the copy's tip. Asking the engine for that save alone would not tell:
 * it also knows saves that it only read of on the vault.
 */
async function isInHistory(root: string, tip: string, save: string): Promise<boolean> {
  const { rows } = await readSaves(root, { count: UNSENT_MOST, revision: tip }, { offline: true })
  return rows.some(row => row.signature === save)
}

/** Remembers the head a ring tells of, and notes when a ring before it was missed. */
export function noteRingBefore(root: string, ring: BellMessage): void {
  const { kind, before, head, branch } = ring
  if (kind !== 'head' || typeof before !== 'string' || typeof head !== 'string' || typeof branch !== 'string') return
  const key = `${root}|${branch}`
  const heard = heardHeads.get(key)
  heardHeads.set(key, head)
  if (heard === undefined || heard === before) return
  const name = typeof ring.name === 'string' ? ring.name : branch
  console.info(
    `[doorbell] ${root}: a ring was missed on ${name} (heard ${heard.slice(0, 12)}, this one moved from ${before.slice(0, 12)}); reading the head`,
  )
}

function recordOf(root: string): Readonly<ProjectRecord> | undefined {
  return projectOf(projectsNow(), root)
}

function isSaveId(text: string | undefined): text is string {
  return /^[0-9a-f]{64}$/i.test(text ?? '')
}
