import { randomBytes } from 'node:crypto'
import { mkdir, readdir, readFile, rename, rm, stat, utimes, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { removeWhole } from '../../base/remove-whole.ts'
import { GIB, MIB } from '../../base/sizes.ts'
import { velloranPaths } from '../../install/base-data-folder.ts'
import { freeBytesFor } from '../../vault/engine/free-space.ts'

/** Cloud files are kept in blocks of this size; the last one of a file is shorter. */
export const BLOCK = 4 * MIB
/** So much of the drive is left to the person. */
const KEEP_FREE = 2 * GIB
const MOST_KEPT = 10 * GIB
const PRUNE_STEP = 256 * MIB

let writtenSincePrune = 0

const cacheFolder = () => join(velloranPaths().dataDir, 'stream-cache')
const folderOf = (id: string) => join(cacheFolder(), id)

export const blockLength = (block: number, size: number): number => Math.min(BLOCK, size - block * BLOCK)

export async function holdsBlock(id: string, block: number, size: number): Promise<boolean> {
  const file = join(folderOf(id), String(block))
  const found = await stat(file).catch(() => undefined)
  if (!found) return false
  if (found.size === blockLength(block, size)) return true
  await rm(file, { force: true })
  return false
}

export async function readBlock(id: string, block: number): Promise<Buffer> {
  const file = join(folderOf(id), String(block))
  const bytes = await readFile(file)
  const now = new Date()
  // Pruning goes by the last use.
  void utimes(file, now, now).catch(() => {})
  return bytes
}

/** Whether there is room for more. */
export async function mayKeepBlocks(): Promise<boolean> {
  const free = await freeBytesFor(cacheFolder())
  return free === null || free > KEEP_FREE
}

/** Keeps a block, if the disk lets it. */
export async function keepBlock(id: string, block: number, bytes: Uint8Array): Promise<void> {
  if (!(await writeKept(id, String(block), bytes))) return
  writtenSincePrune += bytes.length
  if (writtenSincePrune <= PRUNE_STEP) return
  writtenSincePrune = 0
  await pruneStreamCache(id)
}

export async function keptSize(id: string): Promise<number | undefined> {
  const text = await readFile(join(folderOf(id), 'size'), 'utf8').catch(() => '')
  return /^\d+$/.test(text) && Number.isSafeInteger(Number(text)) ? Number(text) : undefined
}

export async function keepSize(id: string, size: number): Promise<void> {
  await writeKept(id, 'size', String(size))
}

async function writeKept(id: string, name: string, content: string | Uint8Array): Promise<boolean> {
  const file = join(folderOf(id), name)
  const part = `${file}.part-${process.pid}-${randomBytes(3).toString('hex')}`
  try {
    await mkdir(folderOf(id), { recursive: true })
    await writeFile(part, content)
    await rename(part, file)
    return true
  } catch {
    await rm(part, { force: true }).catch(() => {})
    return false
  }
}

/** How much of a stream lies here, and how long the file is where that is known. */
export async function cachedBytes(id: string): Promise<{ held: number; size: number | null }> {
  const blocks = (await filesIn(folderOf(id))).filter(file => /^\d+$/.test(file.name))
  return { held: blocks.reduce((sum, file) => sum + file.size, 0), size: (await keptSize(id)) ?? null }
}

export async function dropCached(id: string): Promise<void> {
  await removeWhole(folderOf(id)).catch(() => {})
}

/** Deletes the streams that were looked at longest ago until the rest is small enough, all but one of them. */
async function pruneStreamCache(spared: string): Promise<void> {
  const streams = []
  for (const id of await readdir(cacheFolder()).catch(() => [])) {
    const files = await filesIn(folderOf(id))
    const size = files.reduce((sum, file) => sum + file.size, 0)
    streams.push({ id, size, at: Math.max(0, ...files.map(file => file.at)) })
  }
  let total = streams.reduce((sum, stream) => sum + stream.size, 0)
  for (const { id, size } of streams.sort((a, b) => a.at - b.at)) {
    if (total <= MOST_KEPT) return
    if (id === spared) continue
    await removeWhole(folderOf(id)).then(
      () => (total -= size),
      () => {},
    )
  }
}

async function filesIn(folder: string): Promise<{ name: string; size: number; at: number }[]> {
  const names = await readdir(folder).catch(() => [])
  const files = await Promise.all(
    names.map(async name => {
      const found = await stat(join(folder, name)).catch(() => undefined)
      return found?.isFile() ? [{ name, size: found.size, at: found.mtimeMs }] : []
    }),
  )
  return files.flat()
}
