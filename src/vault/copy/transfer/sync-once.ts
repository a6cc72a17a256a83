import { Refusal } from '../../../base/refused.ts'
import { kelmTransfer } from '../../engine/kelm.ts'
import { type SyncRun, syncRun } from '../../engine/output/sync-output.ts'
import { cutOffUnreached } from '../../engine/transfers.ts'
import { repoIdAt } from '../../engine/vault-paths.ts'
import { noteUpToDate } from '../../history/incoming.ts'
import { isGoneBack, refreshVersionCount } from '../../history/position.ts'
import { vaultReachable } from '../../projects/wait-for-cloud.ts'
import { drainSaveTags, saveTagsWait } from '../../tags/sticky-tags.ts'
import { askTagsEarly, dropEarlyTags } from '../../tags/tag-link.ts'
import { askBatchEarly, dropEarlyBatch } from '../../team/since-start.ts'
import { notingWhatComes } from '../../turns/progress.ts'
import { runtime } from '../../turns/runtime.ts'
import { clearPending, pendingLanded, pendingMarked } from './accepted-push.ts'
import { carryEdits } from './carry-edits.ts'
import { pastObstacles } from './past-obstacles.ts'

export type SyncOptions = {
  /** A save to go to. */
  revision?: string | undefined
  /** Whether the vault is reachable, asked while the sync already runs. */
  reach?: Promise<boolean> | undefined
  /** The save that a notification named. */
  ring?: string | undefined
  /**
   * Somebody asked, and hears where a file of theirs went that was in the way. Only for them does a copy leave an earlier save
   * that its person may be looking at.
   */
  mayTell?: boolean | undefined
}

export type SyncResult = SyncRun & {
  /** The copy's files or position changed. */
  changed: boolean
  /** The copy was on the vault's save already, but the vault's branch holds none, or it did not know the project. */
  mayBeGone?: boolean
  unreachable?: boolean
  /** The copy was left on the earlier save that somebody took it to. */
  staysBack?: true
  /** Tells of files here that no save takes, where others' files were to come. */
  aside?: string | undefined
}

/** One sync with the vault. The caller holds the project's cycle slot. */
export async function syncOnce(root: string, options: SyncOptions = {}): Promise<SyncResult> {
  if (!options.revision && !options.mayTell && (await isGoneBack(root)))
    return { ...syncRun({ ok: true, out: '' }), changed: false, staysBack: true }
  const repository = repoIdAt(root)
  const early = transferBegins(root, repository)
  const onlyFollow = !options.revision && pendingMarked(root)
  const first = await runSync(root, options, repository, onlyFollow)
  const carried = options.mayTell && !options.revision ? await pastEdits(root, first.run) : undefined
  const { run, unreached } = carried ? await runSync(root, options, repository, onlyFollow) : first
  run.aside = [carried?.aside, run.aside].filter(Boolean).join('. ') || undefined

  if (onlyFollow && !run.ok && run.notMergedYet) {
    if (!(await pendingLanded(root))) {
      const out = 'Your save is being merged on the vault; this copy moves to it once it lands.'
      return { ...run, ok: true, out, changed: false, merged: false }
    }
    clearPending(root)
    return syncOnce(root, options)
  }
  const sync = { ...run, ok: run.ok && !run.localHistoryOnly, changed: false }
  if (!sync.ok) {
    early?.drop()
    return unreached && !run.ok ? { ...sync, merged: false, unreachable: true } : sync
  }
  if (onlyFollow) {
    clearPending(root)
    if (saveTagsWait(root)) await drainSaveTags(root).catch(() => {})
  }
  if (!options.revision) noteUpToDate(root)
  if (!run.alreadyThere || carried)
    return { ...sync, changed: Boolean(carried) || run.copyMoved || (await countMoved(root)) }
  const tags = await early?.tags
  return { ...sync, mayBeGone: run.branchEmpty || tags === null || tags?.status === 404 || tags?.status === 410 }
}

/** A copy on an older save that stopped at edits may go to its newest one first, with the edits. */
async function pastEdits(root: string, { ok, edits }: SyncRun): Promise<{ aside?: string } | undefined> {
  if (ok || !edits) return undefined
  try {
    return await carryEdits(root)
  } catch (error) {
    if (error instanceof Refusal) return undefined
    throw error
  }
}

type Synced = { run: SyncRun & { aside?: string | undefined }; unreached: boolean }

async function runSync(
  root: string,
  { revision, reach, ring, mayTell = false }: SyncOptions,
  repository: string | null,
  onlyFollow: boolean,
): Promise<Synced> {
  const cutOff = cutOffUnreached(reach, 'sync', () => vaultReachable(root, Date.now()))
  const coming = notingWhatComes(root)
  const sync = () =>
    kelmTransfer(root, revision ? ['--cache', 'sync', revision] : ['sync'], {
      signal: cutOff.signal,
      env: onlyFollow ? { KELM_SYNC_FAST_FORWARD_ONLY: '1' } : undefined,
      ring: ring && repository && !revision ? { repository, save: ring } : undefined,
      onLine(line) {
        cutOff.hear(line)
        coming.hear(line)
      },
    })
  const run = await pastObstacles(root, async () => syncRun(await sync()), { mayTell }).finally(() => {
    cutOff.end()
    coming.end()
  })
  return { run, unreached: cutOff.signal.aborted }
}

async function countMoved(root: string): Promise<boolean> {
  const before = runtime.get(root)?.versionCount
  await refreshVersionCount(root)
  const after = runtime.get(root)?.versionCount
  return before === undefined || after === undefined || before !== after
}

/** What was asked of the vault while a transfer runs, so that the reads after it need not ask again. */
type EarlyReads = {
  /** The vault's tags: the answer's status, null for no answer at all. */
  tags: Promise<{ status: number } | null>
  /** Nothing is to take the answers: the transfer failed. */
  drop(): void
}

/** Starts the early reads of a transfer. */
export function transferBegins(root: string, repository: string | null): EarlyReads | undefined {
  if (!repository) return undefined
  askBatchEarly(root, repository)
  const drop = () => {
    dropEarlyBatch(root)
    dropEarlyTags(root)
  }
  return { tags: askTagsEarly(root, repository), drop }
}
