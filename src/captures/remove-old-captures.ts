/*
 * Brings the library back under its limits. runEviction first clears orphaned image files and
 * hands its tally to keepCaps, which measures both sizes, prunes old picks and then evicts
 * captures with images one by one. The same Removed object is passed along and added to at each
 * stage, so the final result covers them all.
 */
import { pause } from '../base/pause.ts'
import { blobsTotalBytes, deleteBlob, gcOrphanedBlobs } from './blob-files.ts'
import { hasImage } from './captures.ts'
import { getDb, getDbFileBytes } from './database.ts'
import { type CaptureCaps, overBy } from './size-limit.ts'
import { getStorageStats, type StorageStats } from './storage-stats.ts'

/**
 * Seven days in milliseconds, 604,800,000; picks older than that go first.
 */
const PICKS_KEPT_MS = 7 * 24 * 60 * 60 * 1000

type Removed = { deleted: number; freedBytes: number; notes: string[] }
export type EvictionResult = { reason: string; deleted: number; freedBytes: number; finalStats: StorageStats }

/** Removes image files that no capture is left for, and then old captures, where the person wants that. */
export async function runEviction(caps: CaptureCaps, isLive = hasImage): Promise<EvictionResult> {
  const { removed, bytes } = await gcOrphanedBlobs(isLive)
  const orphans = removed > 0 ? [`gc'd ${removed} orphan blobs`] : []
  return keepCaps(caps, { deleted: removed, freedBytes: bytes, notes: orphans })
}

/** Removes what is over the limits, the oldest first; nothing that is pinned, and nothing under most policies. */
export async function keepCaps(
  { blobCapBytes, dbCapBytes, policy }: CaptureCaps,
  removed: Removed = { deleted: 0, freedBytes: 0, notes: [] },
): Promise<EvictionResult> {
  const blobsOver = overBy(await blobsTotalBytes(), blobCapBytes)
  const dbOver = overBy(getDbFileBytes(), dbCapBytes)
  const isOver = blobsOver + dbOver > 0
  const isKept = policy === 'strict' || policy === 'warn'
  // Under "strict" and "warn" nothing is deleted here. Otherwise old picks go even when only the
  // database is over, while evictOldest looks at the image total alone.
  if (isOver && !isKept) {
    pruneOldPicks(removed)
    await evictOldest(removed, blobCapBytes)
  }
  const { deleted, freedBytes, notes } = removed
  const over = `${policy}: blob over by ${blobsOver}B, db over by ${dbOver}B`
  // With "warn" and images 30 bytes over, this reads "warn: blob over by 30B, db over by 0B".
  // Otherwise it joins the notes, and it stays empty when the library is over but nothing could be
  // removed.
  const reason = isOver && isKept ? over : notes.join('; ') || (isOver ? '' : 'under caps')
  return { reason, deleted, freedBytes, finalStats: await getStorageStats() }
}

function pruneOldPicks(removed: Removed): void {
  const old = `delete from captures where type = 'pick' and pinned = 0 and created_at < ?`
  const { changes } = getDb()
    .prepare(old)
    .run(Date.now() - PICKS_KEPT_MS)
  removed.deleted += changes
  if (changes > 0) removed.notes.push(`pruned ${changes} old picks`)
}

async function evictOldest(removed: Removed, capBytes: number): Promise<void> {
  // The total is asked for again in each round, so eviction stops as soon as the images fit.
  while (overBy(await blobsTotalBytes(), capBytes) > 0) {
    const oldest = getDb()
      .prepare(
        `delete from captures where id = (
           select id from captures where pinned = 0 and blob_path is not null order by created_at limit 1
         ) returning uuid, type`,
      )
      .get() as { uuid: string; type: string } | undefined
    // Only pinned captures or ones without an image are left, so the loop ends although the total
    // is still over the limit.
    if (!oldest) return
    removed.freedBytes += deleteBlob(oldest.uuid)
    removed.deleted++
    removed.notes.push(`evicted capture ${oldest.uuid} (${oldest.type})`)
    await pause()
  }
}
