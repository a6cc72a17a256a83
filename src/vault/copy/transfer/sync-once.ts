import type { KelmResult } from '../../engine/kelm-result.ts'
import { kelmTransfer, type TransferOptions } from '../../engine/kelm-transfer.ts'
import { repoIdAt } from '../../engine/repo-id-at.ts'
import { engineSaid } from '../../engine/said.ts'
import { refreshVersionCount } from '../../history/version-count.ts'
import { drainSaveTags, saveTagsWait } from '../../tags/sticky-tags.ts'
import { runtime } from '../../turns/runtime.ts'
import { clearPending, pendingLanded, pendingMarked } from './accepted-push.ts'
import { cutOffUnreached } from './cut-off-unreached.ts'
import { transferBegins } from './transfer-begins.ts'

export type SyncOptions = {
  /** A save to go to. */
  revision?: string | undefined
  /** Whether the vault is reachable, asked while the sync already runs. */
  reach?: Promise<boolean> | undefined
  /** The save that a notification named. */
  ring?: string | undefined
}

export type SyncResult = {
  ok: boolean
  /** The copy's files or position changed. */
  changed: boolean
  /** The engine merged, also when the sync failed then. */
  merged: boolean
  out: string
  /** The copy was on the vault's save already, and the vault's branch holds none. */
  remoteEmpty?: boolean
  /** The copy was on the vault's save already, but the vault did not know the project a moment ago. */
  mayBeGone?: boolean
  unreachable?: boolean
}

/** One sync with the vault. The caller holds the project's cycle slot. */
export async function syncOnce(root: string, options: SyncOptions = {}): Promise<SyncResult> {
  const repository = repoIdAt(root)
  const early = transferBegins(root, repository)
  const onlyFollow = !options.revision && pendingMarked(root)
  const { run, unreached, branchEmpty } = await runSync(root, options, repository, onlyFollow)

  if (onlyFollow && !run.ok && engineSaid(run.out, 'not merged on the vault yet')) {
    if (!(await pendingLanded(root))) return { ok: true, changed: false, merged: false, out: STILL_MERGING }
    clearPending(root)
    return syncOnce(root, options)
  }
  const ok = run.ok && !engineSaid(run.out, 'local history only')
  if (onlyFollow && ok) {
    clearPending(root)
    if (saveTagsWait(root)) await drainSaveTags(root).catch(() => {})
  }

  const merged = engineSaid(run.out, 'merging')
  if (!ok) early?.drop()
  if (unreached && !run.ok) return { ok, changed: false, merged: false, out: run.out, unreachable: true }
  if (!ok) return { ok, changed: false, merged, out: run.out }

  if (!options.revision) noteUpToDate(root)
  if (engineSaid(run.out, 'already there')) {
    const tags = await early?.tags
    const mayBeGone = tags === null || tags?.status === 404 || tags?.status === 410
    return { ok, changed: false, merged, out: run.out, remoteEmpty: branchEmpty, mayBeGone }
  }
  return { ok, changed: engineSaid(run.out, 'copy moved') || (await countMoved(root)), merged, out: run.out }
}

const STILL_MERGING = 'Your save is being merged on the vault; this copy moves to it once it lands.'

type SyncRun = { run: KelmResult; unreached: boolean; branchEmpty: boolean }

async function runSync(
  root: string,
  { revision, reach, ring }: SyncOptions,
  repository: string | null,
  onlyFollow: boolean,
): Promise<SyncRun> {
  const cutOff = cutOffUnreached(reach, 'heard the vault at a sync')
  let branchEmpty = false
  const transfer: TransferOptions = {
    signal: cutOff.signal,
    env: onlyFollow ? { KELM_SYNC_FAST_FORWARD_ONLY: '1' } : undefined,
    ring: ring && repository && !revision ? { repository, save: ring } : undefined,
    onLine: line => {
      cutOff.hear(line)
      branchEmpty ||= engineSaid(line, 'branch is empty there')
    },
  }
  const run = await kelmTransfer(root, revision ? ['--cache', 'sync', revision] : ['sync'], transfer)
  return { run, unreached: cutOff.signal?.aborted ?? false, branchEmpty }
}

/** The copy has every save that the vault's branch has. */
export function noteUpToDate(root: string): void {
  const entry = runtime.get(root)
  if (!entry) return
  delete entry.behindAt
  entry.incoming = []
  entry.incomingAt = Date.now()
}

async function countMoved(root: string): Promise<boolean> {
  const before = runtime.get(root)?.versionCount
  await refreshVersionCount(root)
  const after = runtime.get(root)?.versionCount
  return before === undefined || after === undefined || before !== after
}
