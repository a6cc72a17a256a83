import { createHash } from 'node:crypto'
import { type FileHandle, mkdir, open, readdir, rename, rm, stat } from 'node:fs/promises'
import { dirname, join, sep } from 'node:path'
import { isDeviceName } from '../../base/file-names.ts'
import { asFields, recordsWith } from '../../base/json-of.ts'

/**
 * A bundle carries a project with its history in one file, or in numbered parts. Its stream is this line, the
 * manifest's length (64 bits, little-endian), the manifest as JSON, and the bytes of every entry in the manifest's
 * order with nothing between them.
 */
const BUNDLE_MAGIC = 'VELLORAN-BUNDLE/1\n'

const CHUNK = 4 * 1024 * 1024
const MANIFEST_MOST = 512 * 1024 * 1024
const LENGTH_BYTES = 8

export type BundleManifest = {
  v: 1
  project: { id: string; name: string }
  branches: BundleBranch[]
  /** Distinct saves over all branches. */
  saves: number
  /** The save number from which history was carried, or null for all of it. */
  since: number | null
  history: 'full'
  createdAt: string
  entries: BundleEntry[]
  /** The sum of the entries' sizes. */
  bytes: number
}

/** `head` is the number of the branch's newest save and `revision` its id. */
export type BundleBranch = { name: string; id: string; head: number; revision: string; saves: number }

export type BundleEntry = { path: string; size: number; sha256: string }

/** Writes a bundle to `out`, or to `out.1`, `out.2` ... of `partSize` bytes each; answers the files written. */
export async function writeBundle(
  out: string,
  manifest: BundleManifest,
  fileOf: (entryPath: string) => string,
  partSize?: number,
): Promise<string[]> {
  await mkdir(dirname(out), { recursive: true })
  const writer = new PartWriter(out, partSize)
  try {
    const json = Buffer.from(JSON.stringify(manifest))
    const length = Buffer.alloc(LENGTH_BYTES)
    length.writeBigUInt64LE(BigInt(json.length))
    await writer.write(Buffer.concat([Buffer.from(BUNDLE_MAGIC), length, json]))
    for (const entry of manifest.entries) await writeEntry(writer, entry, fileOf(entry.path))
  } finally {
    await writer.close()
  }
  return writer.files
}

/** Exactly the counted size: what the file gained since then is left out. */
async function writeEntry(writer: PartWriter, entry: BundleEntry, file: string): Promise<void> {
  const handle = await open(file)
  try {
    const chunk = Buffer.allocUnsafe(Math.min(CHUNK, entry.size))
    for (let left = entry.size; left > 0; ) {
      const { bytesRead } = await handle.read(chunk, 0, Math.min(chunk.length, left))
      if (bytesRead === 0) throw new Error(`${entry.path} is shorter than when it was counted`)
      await writer.write(chunk.subarray(0, bytesRead))
      left -= bytesRead
    }
  } finally {
    await handle.close()
  }
}

/** Reads every entry and checks its digest; with a folder, also writes those that are whole into it. */
export async function readEntries(
  path: string,
  extractTo?: string,
): Promise<{ manifest: BundleManifest; bad: string[]; parts: string[] }> {
  const { manifest, reader, parts } = await openBundle(path)
  const bad: string[] = []
  try {
    for (const entry of manifest.entries) {
      checkEntry(entry)
      const target = extractTo === undefined ? undefined : targetIn(extractTo, entry.path)
      if (!(await readEntry(reader, entry, target))) bad.push(entry.path)
    }
  } finally {
    await reader.close()
  }
  return { manifest, bad, parts }
}

/** A manifest comes from outside: nothing in it is as typed until it was looked at. */
function checkEntry(entry: Partial<Record<keyof BundleEntry, unknown>> | null): void {
  const path = entry?.path
  if (typeof path !== 'string' || !entryPathOk(path)) {
    throw new Error(`the bundle names a path it may not: ${String(JSON.stringify(path)).slice(0, 200)}`)
  }
  if (!Number.isSafeInteger(entry?.size) || (entry?.size as number) < 0) {
    throw new Error(`the bundle gives ${path} no size`)
  }
}

function targetIn(folder: string, entryPath: string): string {
  const target = join(folder, ...entryPath.split('/'))
  if (!target.startsWith(join(folder, sep))) throw new Error(`the bundle names a path outside itself: ${entryPath}`)
  return target
}

/** Whether the entry's bytes have its digest; only then does the target appear. */
async function readEntry(reader: PartReader, entry: BundleEntry, target: string | undefined): Promise<boolean> {
  const partial = `${target}.bundle-part`
  if (target !== undefined) await mkdir(dirname(target), { recursive: true })
  const file = target === undefined ? undefined : await open(partial, 'w')
  const hash = createHash('sha256')
  try {
    const chunk = Buffer.allocUnsafe(Math.min(CHUNK, entry.size))
    for (let left = entry.size; left > 0; left -= Math.min(chunk.length, left)) {
      const bytes = chunk.subarray(0, Math.min(chunk.length, left))
      await reader.read(bytes)
      hash.update(bytes)
      await file?.writeFile(bytes)
    }
  } catch (error) {
    await file?.close()
    if (file) await rm(partial, { force: true })
    throw error
  }
  await file?.close()
  const whole = hash.digest('hex') === entry.sha256
  if (target !== undefined && whole) await rename(partial, target)
  else if (file) await rm(partial, { force: true })
  return whole
}

/** Opens a bundle and reads its manifest; the reader then stands at the first entry's bytes. */
export async function openBundle(
  path: string,
): Promise<{ manifest: BundleManifest; reader: PartReader; parts: string[] }> {
  const parts = await bundleParts(path)
  if (parts.length === 0) throw new Error(`no bundle at ${path}`)
  const reader = new PartReader(parts)
  try {
    return { manifest: await readManifest(reader, path), reader, parts }
  } catch (error) {
    await reader.close()
    throw error
  }
}

async function readManifest(reader: PartReader, path: string): Promise<BundleManifest> {
  const magic = await reader.read(Buffer.alloc(BUNDLE_MAGIC.length))
  if (magic.toString('latin1') !== BUNDLE_MAGIC) throw new Error(`${path} is not a Velloran bundle`)
  const length = (await reader.read(Buffer.alloc(LENGTH_BYTES))).readBigUInt64LE()
  if (length === 0n || length >= BigInt(MANIFEST_MOST)) throw new Error(`${path} has no readable manifest`)
  const json = await reader.read(Buffer.alloc(Number(length)))
  const manifest = asFields(JSON.parse(json.toString('utf8')))
  if (!isReadable(manifest)) throw new Error(`${path} is a bundle this build cannot read`)
  return manifest
}

/** What is told of a bundle must be what it seems: a text in place of a number would stand among words of ours. */
function isReadable(manifest: Record<string, unknown>): manifest is BundleManifest {
  const { v, project, branches, saves, entries } = manifest
  const isBranch = ({ head, saves }: BundleBranch) => Number.isInteger(head) && Number.isInteger(saves)
  const whole = recordsWith<BundleBranch>(branches, 'name', 'id', 'revision').filter(isBranch)
  return (
    v === 1 &&
    typeof asFields(project).name === 'string' &&
    Array.isArray(branches) &&
    whole.length === branches.length &&
    Number.isInteger(saves) &&
    Array.isArray(entries)
  )
}

/** Whether a bundle may carry an entry of this path: the memory file, or plain names inside the engine's folder. */
export function entryPathOk(path: string): boolean {
  if (path === 'memory.json') return true
  const segments = path.split('/')
  return (
    segments.length >= 2 &&
    segments.length <= 32 &&
    segments[0] === '.quarn' &&
    segments.every(one => /^[\w.-]{1,255}$/.test(one) && !one.endsWith('.') && !isDeviceName(one))
  )
}

/** Every regular file below a folder, sorted by its path relative to it; `skip` leaves out files and whole folders. */
export async function walkFiles(
  folder: string,
  skip: (rel: string) => boolean,
): Promise<{ abs: string; rel: string }[]> {
  const found: { abs: string; rel: string }[] = []
  const folders = ['']
  for (let at = folders.pop(); at !== undefined; at = folders.pop()) {
    for (const entry of await readdir(join(folder, at), { withFileTypes: true })) {
      const rel = at === '' ? entry.name : `${at}/${entry.name}`
      if (skip(rel)) continue
      if (entry.isDirectory()) folders.push(rel)
      else if (entry.isFile()) found.push({ abs: join(folder, rel), rel })
    }
  }
  return found.sort((a, b) => (a.rel < b.rel ? -1 : 1))
}

export async function hashFile(file: string): Promise<{ size: number; sha256: string }> {
  const handle = await open(file)
  try {
    const hash = createHash('sha256')
    const chunk = Buffer.allocUnsafe(CHUNK)
    let size = 0
    for (;;) {
      const { bytesRead } = await handle.read(chunk, 0, CHUNK)
      if (bytesRead === 0) return { size, sha256: hash.digest('hex') }
      hash.update(chunk.subarray(0, bytesRead))
      size += bytesRead
    }
  } finally {
    await handle.close()
  }
}

/** Writes one stream into a file, or across numbered part files of a given size. */
class PartWriter {
  readonly files: string[] = []
  private file: FileHandle | undefined
  private inPart = 0

  constructor(
    private readonly out: string,
    private readonly split?: number,
  ) {}

  async write(bytes: Buffer): Promise<void> {
    for (let left = bytes; left.length > 0; ) {
      if (!this.file || this.inPart === this.split) await this.open()
      const fits = left.subarray(0, this.split === undefined ? left.length : this.split - this.inPart)
      await this.file?.writeFile(fits)
      this.inPart += fits.length
      left = left.subarray(fits.length)
    }
  }

  private async open(): Promise<void> {
    await this.close()
    const path = this.split === undefined ? this.out : `${this.out}.${this.files.length + 1}`
    this.file = await open(path, 'w')
    this.files.push(path)
    this.inPart = 0
  }

  async close(): Promise<void> {
    const file = this.file
    this.file = undefined
    // A bundle may be all that is left of a project.
    await file?.sync()
    await file?.close()
  }
}

/** Reads one stream across its part files. */
class PartReader {
  private file: FileHandle | undefined
  private opened = 0

  constructor(readonly parts: readonly string[]) {}

  /** Fills the buffer, moving on through the parts. */
  async read(into: Buffer): Promise<Buffer> {
    for (let filled = 0; filled < into.length; ) {
      const bytesRead = this.file ? (await this.file.read(into, filled, into.length - filled)).bytesRead : 0
      filled += bytesRead
      if (bytesRead === 0 && !(await this.next())) {
        throw new Error('the bundle ends early: a part is missing or cut short')
      }
    }
    return into
  }

  private async next(): Promise<boolean> {
    await this.close()
    const part = this.parts[this.opened]
    if (part === undefined) return false
    this.file = await open(part)
    this.opened++
    return true
  }

  async close(): Promise<void> {
    const file = this.file
    this.file = undefined
    await file?.close()
  }
}

/** The files of a bundle in their order: the path itself when it is a file, else its numbered parts. */
export async function bundleParts(path: string): Promise<string[]> {
  if (await isFile(path)) return [path]
  const parts: string[] = []
  while (await isFile(`${path}.${parts.length + 1}`)) parts.push(`${path}.${parts.length + 1}`)
  return parts
}

async function isFile(path: string): Promise<boolean> {
  return stat(path).then(
    found => found.isFile(),
    () => false,
  )
}
