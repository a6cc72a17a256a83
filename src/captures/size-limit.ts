import { eventList } from '../base/event-list.ts'
import { oneAfterAnother } from '../base/one-after-another.ts'
import { pause } from '../base/pause.ts'
import { formatBytes } from '../base/sizes.ts'
import { binBlob, blobsTotalBytes, countBlobsAnew, gcOrphanedBlobs, putBlob } from './blob-files.ts'
import { bulkDeleteCaptures, hasImage } from './captures.ts'
import { getDb, getDbFileBytes } from './database.ts'

const PICKS_KEPT_MS = 7 * 24 * 60 * 60 * 1000

/** How large the library may get; below 0 there is no limit. */
export type CaptureCaps = {
  blobCapBytes: number
  dbCapBytes: number
  /** "strict" refuses new images, "warn" tells the person, anything else makes room. */
  policy: string
}

/** The library is larger than the person wanted, who decides what goes. */
export const overCap = eventList<[reading: CapReading & { words: string }]>()

/** Whoever judges by the library's size acts on it before the next one looks. */
const alone = oneAfterAnother()

/** Stores a capture's image within the limits. Throws when it has no place. */
export function storeImage(uuid: string, image: Uint8Array, caps: CaptureCaps): Promise<void> {
  return alone(() => storeWithin(uuid, image, caps))
}

async function storeWithin(uuid: string, image: Uint8Array, caps: CaptureCaps): Promise<void> {
  const refusal = await capRefusal(caps, image.length)
  if (refusal) throw new Error(refusal)
  putBlob(uuid, image)
  try {
    const reading = await capReading(caps)
    if (!reading.over) return
    if (caps.policy === 'warn') overCap.tell({ ...reading, words: capWords(reading) })
    else await keepCaps(caps)
  } catch (error) {
    console.error('[vault.eviction] write-time pass failed:', error)
  }
}

/** Why an image of this size is not stored; null when it may be. */
async function capRefusal(caps: CaptureCaps, incomingBytes: number): Promise<string | null> {
  if (caps.policy !== 'strict') return null
  const reading = await capReading(caps, incomingBytes)
  if (!reading.over) return null
  return `The capture library is full (${capWords(reading)}), so this capture was not saved. Delete or unpin old captures, or raise the limit in Settings, Capture.`
}

type CapReading = {
  blobBytes: number
  blobCapBytes: number
  dbBytes: number
  dbCapBytes: number
  over: boolean
}

async function capReading({ blobCapBytes, dbCapBytes }: CaptureCaps, extraBytes = 0): Promise<CapReading> {
  if (overBy((await blobsTotalBytes()) + extraBytes, blobCapBytes) > 0) await countBlobsAnew()
  const blobBytes = (await blobsTotalBytes()) + extraBytes
  const dbBytes = getDbFileBytes()
  const over = overBy(blobBytes, blobCapBytes) + overBy(dbBytes, dbCapBytes) > 0
  return { blobBytes, blobCapBytes, dbBytes, dbCapBytes, over }
}

function overBy(bytes: number, cap: number): number {
  return cap < 0 ? 0 : Math.max(0, bytes - cap)
}

function capWords({ blobBytes, blobCapBytes, dbBytes, dbCapBytes }: CapReading): string {
  const ofImages = overBy(blobBytes, blobCapBytes) > 0 || dbCapBytes < 0
  if (ofImages) return `${formatBytes(blobBytes)} of its ${formatBytes(blobCapBytes)} limit`
  return `its index at ${formatBytes(dbBytes)} of its ${formatBytes(dbCapBytes)} limit`
}

type Removed = { deleted: number; freedBytes: number; notes: string[] }
export type EvictionResult = { reason: string; deleted: number; freedBytes: number; finalStats: StorageStats }

/** Removes image files that no capture is left for, and then old captures, where the person wants that. */
export function runEviction(caps: CaptureCaps, isLive = hasImage): Promise<EvictionResult> {
  return alone(async () => {
    const { removed, bytes } = await gcOrphanedBlobs(isLive)
    const orphans = removed > 0 ? [`gc'd ${removed} orphan blobs`] : []
    return keepCaps(caps, { deleted: removed, freedBytes: bytes, notes: orphans })
  })
}

/** Removes what is over the limits, the oldest first; nothing that is pinned, and nothing under most policies. */
async function keepCaps(
  { blobCapBytes, dbCapBytes, policy }: CaptureCaps,
  removed: Removed = { deleted: 0, freedBytes: 0, notes: [] },
): Promise<EvictionResult> {
  const blobsOver = overBy(await blobsTotalBytes(), blobCapBytes)
  const dbOver = overBy(getDbFileBytes(), dbCapBytes)
  const isOver = blobsOver + dbOver > 0
  const isKept = policy === 'strict' || policy === 'warn'
  if (isOver && !isKept) {
    pruneOldPicks(removed)
    await evictOldest(removed, blobCapBytes)
  }
  const { deleted, freedBytes, notes } = removed
  const over = `${policy}: blob over by ${blobsOver}B, db over by ${dbOver}B`
  const reason = isOver && isKept ? over : notes.join('; ') || (isOver ? '' : 'under caps')
  return { reason, deleted, freedBytes, finalStats: await getStorageStats() }
}

function pruneOldPicks(removed: Removed): void {
  const old = getDb()
    .prepare(`select uuid from captures where type = 'pick' and pinned = 0 and created_at < ?`)
    .pluck()
    .all(Date.now() - PICKS_KEPT_MS) as string[]
  const pruned = bulkDeleteCaptures(old)
  removed.deleted += pruned
  if (pruned > 0) removed.notes.push(`pruned ${pruned} old picks`)
}

async function evictOldest(removed: Removed, capBytes: number): Promise<void> {
  while (overBy(await blobsTotalBytes(), capBytes) > 0) {
    const oldest = getDb()
      .prepare(`select uuid, type from captures where pinned = 0 and blob_path is not null order by created_at limit 1`)
      .get() as { uuid: string; type: string } | undefined
    if (!oldest) return
    removed.freedBytes += binBlob(oldest.uuid)
    bulkDeleteCaptures([oldest.uuid])
    removed.deleted++
    removed.notes.push(`evicted capture ${oldest.uuid} (${oldest.type})`)
    await pause()
  }
}

type StorageStats = {
  dbBytes: number
  blobBytes: number
  totalEntries: number
  /** By names such as "capture:snip". */
  byType: Record<string, number>
}

export async function getStorageStats(): Promise<StorageStats> {
  const blobBytes = await blobsTotalBytes()
  const counts = getDb().prepare('select type, count(*) from captures group by type').raw().all() as [string, number][]
  return {
    dbBytes: getDbFileBytes(),
    blobBytes,
    totalEntries: counts.reduce((sum, [, count]) => sum + count, 0),
    byType: Object.fromEntries(counts.map(([type, count]) => [`capture:${type}`, count])),
  }
}
