/*
 * Sums up the library for display or reports: the sizes of database and images, and how many
 * captures there are of each type and in total.
 */
import { blobsTotalBytes } from './blob-files.ts'
import { getDb, getDbFileBytes } from './database.ts'

export type StorageStats = {
  dbBytes: number
  blobBytes: number
  totalEntries: number
  /** By names such as "capture:snip". */
  byType: Record<string, number>
}

export async function getStorageStats(): Promise<StorageStats> {
  const blobBytes = await blobsTotalBytes()
  // raw() gives each row as a [type, count] pair, which the reduce and the map below take apart by
  // position.
  const counts = getDb().prepare('select type, count(*) from captures group by type').raw().all() as [string, number][]
  return {
    dbBytes: getDbFileBytes(),
    blobBytes,
    totalEntries: counts.reduce((sum, [, count]) => sum + count, 0),
    byType: Object.fromEntries(counts.map(([type, count]) => [`capture:${type}`, count])),
  }
}
