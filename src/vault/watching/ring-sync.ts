import { isBusyStatus } from '../cloud/ask-cloud.ts'
import type { BellMessage } from '../cloud/bell-connection.ts'
import { UNREACHABLE, VAULT_BUSY } from '../cloud/unreachable-words.ts'
import { syncNow } from '../copy/moves/pull.ts'
import { pendingMarked } from '../copy/transfer/accepted-push.ts'
import { repoIdAt } from '../engine/vault-paths.ts'
import { readPosition, readPositionNow } from '../history/position.ts'
import { vaultBranch } from '../history/read-branches.ts'
import { readSaves } from '../history/read-saves.ts'
import type { ProjectRecord } from '../projects/project-record.ts'
import { isPublished, projectOf, projectsNow } from '../projects/projects-file.ts'
import { pushRetryAfter } from './retry-pushes.ts'

/** A copy with more saves of its own that were not sent yet is synced once too often. */
const UNSENT_MOST = 200

type RingSync = {
  running: boolean
  again: boolean
  /** What the latest ring told that is not synced yet. */
  latest: { save?: string | undefined; head?: string | undefined }
}

const syncs = new Map<string, RingSync>()
/** The head that the last ring told, by project and branch. */
const heardHeads = new Map<string, string>()
/** The next look at each vault that had no answer. Its socket may come and go many times meanwhile. */
const looks = new Map<string, NodeJS.Timeout>()

/** Syncs a project that follows the vault after its news. Any number of rings during a sync cause one more. */
export function syncOnRing(root: string, save?: string, head?: string): void {
  if (!followsVault(root)) return
  const sync = syncs.get(root) ?? { running: false, again: false, latest: {} }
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
      if (await hasHead(root, head)) continue
      const { code } = await syncNow(root, save ? { ring: save } : head ? { ringHead: head } : undefined)
      if (code === UNREACHABLE || code === VAULT_BUSY) lookLater(root)
    } catch (error) {
      console.warn(`[follow] ${root}: the ring's sync failed: ${(error as Error).message}`)
    }
  } while (sync.again)
  sync.running = false
}

/** Whether a copy stands on the vault's newest save already: one's own push rings back. */
export async function hasHead(root: string, head: string | undefined): Promise<boolean> {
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
    if (!repository || !followsVault(root) || recordOf(root)?.remoteGoneAt) return false
    const position = await readPosition(root)
    if (!position?.branchId) return false
    const branch = await vaultBranch(repository, position.branchId).catch(() => undefined)
    if (!branch || isBusyStatus(branch.status)) lookLater(root, tries)
    const latest = branch?.latest
    if (!latest || latest === position.tip.toLowerCase()) return false
    if (await isInHistory(root, position.tip, latest)) return false
    console.warn(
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
  console.warn(
    `[doorbell] ${root}: a ring was missed on ${name} (heard ${heard.slice(0, 12)}, this one moved from ${before.slice(0, 12)}); reading the head`,
  )
}

function followsVault(root: string): boolean {
  return recordOf(root)?.autoPush === true && isPublished(root)
}

function recordOf(root: string): Readonly<ProjectRecord> | undefined {
  return projectOf(projectsNow(), root)
}

function isSaveId(text: string | undefined): text is string {
  return /^[0-9a-f]{64}$/i.test(text ?? '')
}
