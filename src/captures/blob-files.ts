import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, utimesSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { entriesOf, statAt } from '../base/files-and-folders.ts'
import { inSteps } from '../base/pause.ts'
import { renameOver, replaceFile } from '../base/replace-file.ts'
import { vaultPaths } from './database.ts'
import { getOrCreateMasterKey } from './library-key.ts'

const NONCE_BYTES = 12
const TAG_BYTES = 16
const HEAD_BYTES = NONCE_BYTES + TAG_BYTES
const END = '.bin'
const UNFINISHED = '.bin.tmp'

/** The image files by their names with their sizes, as they were counted last. */
const sizes = new Map<string, number>()
let total = 0
let counting: Promise<void> | undefined
/** The images that were stored in this run: the page may still be about to tell of their captures. */
const storedNow = new Set<string>()

export function isStoredNow(uuid: string): boolean {
  return storedNow.has(uuid)
}

export function blobPathFor(uuid: string): string {
  if (!/^[\w-]{8,128}$/.test(uuid)) throw new Error(`[vault.blobs] refusing unsafe uuid: ${uuid}`)
  return join(vaultPaths().blobsDir, uuid + END)
}

/** Stores an image encrypted, in place of an earlier one: nonce, tag, and what AES-256-GCM makes of it. */
export function putBlob(uuid: string, image: Uint8Array): void {
  const file = blobPathFor(uuid)
  const nonce = randomBytes(NONCE_BYTES)
  const cipher = createCipheriv('aes-256-gcm', getOrCreateMasterKey(), nonce)
  const sealed = Buffer.concat([cipher.update(image), cipher.final()])
  const content = Buffer.concat([nonce, cipher.getAuthTag(), sealed])
  ensureBlobsDir()
  replaceFile(file, content, { temporary: `${file}.tmp`, mode: 0o600 })
  note(uuid + END, content.length)
  storedNow.add(uuid)
}

/** Null when there is none. One that was damaged, or locked with another key, throws. */
export function getBlob(uuid: string): Buffer | null {
  const content = readIfThere(blobPathFor(uuid))
  if (!content) return null
  if (content.length < HEAD_BYTES)
    throw new Error(`[vault.blobs] blob ${uuid} too small (${content.length} bytes), corrupt?`)
  const decipher = createDecipheriv('aes-256-gcm', getOrCreateMasterKey(), content.subarray(0, NONCE_BYTES))
  decipher.setAuthTag(content.subarray(NONCE_BYTES, HEAD_BYTES))
  return Buffer.concat([decipher.update(content.subarray(HEAD_BYTES)), decipher.final()])
}

function readIfThere(file: string): Buffer | undefined {
  try {
    return readFileSync(file)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
}

/** Puts an image into the bin. Answers by how many bytes the library is smaller. */
export function binBlob(uuid: string): number {
  const file = blobPathFor(uuid)
  const size = statSync(file, { throwIfNoEntry: false })?.size
  if (size !== undefined) {
    const { binDir } = vaultPaths()
    mkdirSync(binDir, { recursive: true })
    // Its time there tells how long it has been in the bin.
    utimesSync(file, new Date(), new Date())
    renameOver(file, join(binDir, uuid + END))
  }
  note(uuid + END, undefined)
  return size ?? 0
}

export function bringBackBlob(uuid: string): void {
  const [file, binned] = [blobPathFor(uuid), join(vaultPaths().binDir, uuid + END)]
  if (existsSync(file) || !existsSync(binned)) return
  ensureBlobsDir()
  renameOver(binned, file)
  note(uuid + END, statSync(file).size)
}

/** The images in the bin, as far as they lie there since before a time. */
export function binnedBlobs(before = Number.POSITIVE_INFINITY): string[] {
  const { binDir } = vaultPaths()
  const isOld = (name: string) => (statAt(join(binDir, name))?.mtimeMs ?? 0) < before
  const names = entriesOf(binDir).map(({ name }) => name)
  return names.filter(name => name.endsWith(END) && isOld(name)).map(name => name.slice(0, -END.length))
}

export function deleteBinnedBlob(uuid: string): void {
  rmSync(join(vaultPaths().binDir, uuid + END), { force: true })
}

export async function blobsTotalBytes(): Promise<number> {
  await counted()
  return total
}

/** Removes image files that no capture is left for. */
export async function gcOrphanedBlobs(isLive: (uuid: string) => boolean): Promise<{ removed: number; bytes: number }> {
  await countBlobsAnew()
  const gone = { removed: 0, bytes: 0 }
  await inSteps([...sizes.keys()], name => {
    const uuid = name.slice(0, -END.length)
    if (!name.endsWith(END) || isLive(uuid)) return
    try {
      gone.bytes += binBlob(uuid)
      gone.removed++
    } catch {}
  })
  return gone
}

/** For what is decided by the files' sizes: people may delete some by hand, since the page shows them the folder. */
export function countBlobsAnew(): Promise<void> {
  counting = undefined
  return counted()
}

function counted(): Promise<void> {
  counting ??= count().catch(error => {
    counting = undefined
    throw error
  })
  return counting
}

/** Looks at all files, and removes what writes left that were cut off. */
async function count(): Promise<void> {
  const blobsDir = ensureBlobsDir()
  const names = new Set([...(await readdir(blobsDir)), ...sizes.keys()])
  await inSteps(names, name => {
    const file = join(blobsDir, name)
    if (name.endsWith(UNFINISHED)) rmSync(file, { force: true })
    const found = name.endsWith('.tmp') ? undefined : statSync(file, { throwIfNoEntry: false })
    note(name, found?.isFile() ? found.size : undefined)
  })
}

/** Whoever wants their room back may have deleted the folder whole. */
function ensureBlobsDir(): string {
  const { blobsDir } = vaultPaths()
  mkdirSync(blobsDir, { recursive: true })
  return blobsDir
}

function note(name: string, size: number | undefined): void {
  total += (size ?? 0) - (sizes.get(name) ?? 0)
  if (size === undefined) sizes.delete(name)
  else sizes.set(name, size)
}

export function resetForTests(): void {
  sizes.clear()
  storedNow.clear()
  total = 0
  counting = undefined
}
