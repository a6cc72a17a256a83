import { createHash } from 'node:crypto'
import { mkdir, readdir, readFile, rename, rm, stat, utimes, writeFile } from 'node:fs/promises'
import { totalmem } from 'node:os'
import { dirname, join } from 'node:path'
import { LRUCache } from 'lru-cache'
import { pictureAddress } from '../../base/data-address.ts'
import { every } from '../../base/every.ts'
import { fewAtATime } from '../../base/pause.ts'
import { GIB, MIB } from '../../base/sizes.ts'
import { velloranPaths } from '../../install/base-data-folder.ts'
import { pathKey } from '../../install/path-key.ts'
import { freeBytesFor } from '../../vault/engine/free-space.ts'

const THUMBNAIL_CACHE_MAX = Math.max(600, 20 * Math.floor(totalmem() / GIB))
const THUMBCACHE_MAX_AGE_MS = 2160 * 3_600_000

/** A picture of a file as it was at a time, at a size. */
export type Kept = { kind: string; path: string; mtimeMs: number; size: number }

const memory = new LRUCache<string, string>({ max: THUMBNAIL_CACHE_MAX })

/** A picture from memory, else from the disk, else made now and kept in both; answered as a data address. */
export async function keptOrMade(what: Kept, make: () => Promise<Uint8Array | null>): Promise<string | null> {
  const kept = await keptPicture(what)
  if (kept) return kept
  const bytes = await make()
  if (!bytes) return null
  const address = pictureAddress('webp', bytes)
  memory.set(memoryKey(what), address)
  void writeDiskThumb(diskCachePathFor(what), bytes).catch(() => {})
  return address
}

export async function keptPicture(what: Kept): Promise<string | null> {
  const key = memoryKey(what)
  const held = memory.get(key)
  if (held) return held
  const address = await readDiskThumb(diskCachePathFor(what))
  if (address) memory.set(key, address)
  return address
}

/** Keeps a picture in place of an earlier one; rejects when the disk won't take it. */
export async function keepPicture(what: Kept, bytes: Uint8Array): Promise<void> {
  await writeDiskThumb(diskCachePathFor(what), bytes)
  memory.delete(memoryKey(what))
}

const memoryKey = ({ kind, path, mtimeMs, size }: Kept) => `${kind}:${path}:${mtimeMs}:${size}`

export function diskCachePathFor({ kind, path, mtimeMs, size }: Kept): string {
  const digest = createHash('sha1')
    .update([kind, pathKey(path), mtimeMs, size].join('|'))
    .digest('hex')
  return join(thumbCacheFolder(), digest.slice(0, 2), `${digest}.webp`)
}

async function readDiskThumb(file: string): Promise<string | null> {
  try {
    const bytes = await readFile(file)
    const now = new Date()
    // The sweep goes by the last use.
    void utimes(file, now, now).catch(() => {})
    return pictureAddress('webp', bytes)
  } catch {
    return null
  }
}

let written = 0

/** Half a picture would be shown for as long as somebody looks at it: so it gets its name only when it is whole. */
async function writeDiskThumb(file: string, bytes: Uint8Array): Promise<void> {
  const beside = `${file}.${process.pid}-${++written}.tmp`
  await mkdir(dirname(file), { recursive: true })
  try {
    await writeFile(beside, bytes)
    await rename(beside, file)
  } catch (error) {
    await rm(beside, { force: true })
    throw error
  }
}

/** Sweeps soon after the start and then every 6 hours. */
export function startThumbSweeps(): void {
  const sweep = () => void sweepThumbCache().catch(() => {})
  setTimeout(sweep, 30_000).unref()
  every(6 * 3_600_000, sweep)
}

let cap: Promise<number> | undefined

/** Removes what nobody looked at for 90 days and, when that leaves too much, what was looked at longest ago. */
export async function sweepThumbCache(most?: number): Promise<void> {
  most ??= await (cap ??= diskCap())
  const files = await keptFiles()
  const old = Date.now() - THUMBCACHE_MAX_AGE_MS
  await fewAtATime(
    files.filter(file => file.at < old),
    8,
    file => rm(file.path).catch(() => {}),
  )
  const kept = files.filter(file => file.at >= old).sort((a, b) => a.at - b.at)
  let total = kept.reduce((sum, file) => sum + file.size, 0)
  if (total <= most) return
  for (const file of kept) {
    if (total <= most * 0.75) return
    await rm(file.path).then(
      () => (total -= file.size),
      () => {},
    )
  }
}

async function diskCap(): Promise<number> {
  const free = await freeBytesFor(thumbCacheFolder())
  return free === null ? 512 * MIB : Math.min(4 * GIB, Math.max(128 * MIB, free / 100))
}

async function keptFiles(): Promise<{ path: string; at: number; size: number }[]> {
  const root = thumbCacheFolder()
  const folders = (await readdir(root, { withFileTypes: true })).filter(entry => entry.isDirectory())
  const lists = await fewAtATime(folders, 4, async folder => {
    const inside = join(root, folder.name)
    return (await readdir(inside).catch(() => [])).map(name => join(inside, name))
  })
  const files = await fewAtATime(lists.flat(), 16, async path => {
    const found = await stat(path).catch(() => undefined)
    return found?.isFile() ? [{ path, at: found.mtimeMs, size: found.size }] : []
  })
  return files.flat()
}

export function resetForTests(): void {
  memory.clear()
  cap = undefined
}

/** Holds the thumbnails made so far, the micro previews and the list of pictures that are not read. */
export const thumbCacheFolder = () => join(velloranPaths().dataDir, 'thumbcache')
