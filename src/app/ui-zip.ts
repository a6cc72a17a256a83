import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { crc32, inflateRaw } from 'node:zlib'
import { flushToDisk } from '../base/flush-to-disk.ts'

export const MAX_ENTRIES = 20_000
const MAX_UNPACKED_BYTES = 512 * 1024 * 1024

const END = { signature: 0x06054b50, size: 22 }
const LISTED = { signature: 0x02014b50, size: 46 }
const LOCAL = { signature: 0x04034b50, size: 30 }
const COMMENT_MOST = 0xffff
const STORED = 0
const DEFLATED = 8

type ZipEntry = {
  name: string
  method: number
  crc: number
  packed: number
  size: number
  /** Where its local header lies. */
  offset: number
  dir: boolean
}

/**
 * Unpacks an interface's bundle into a folder. It throws at the first thing that the makers' own bundles never hold;
 * what was written by then is left to the caller.
 */
export async function extractZip(zip: Buffer, folder: string): Promise<{ files: number; bytes: number }> {
  const entries = zipEntries(zip)
  await mkdir(folder, { recursive: true })
  const written: string[] = []
  let total = 0
  for (const entry of entries) {
    const target = join(folder, ...withoutSlash(entry.name).split('/'))
    if (entry.dir) {
      await mkdir(target, { recursive: true })
      continue
    }
    const bytes = await entryBytes(zip, entry)
    await mkdir(dirname(target), { recursive: true })
    await writeFile(target, bytes, { flag: 'wx' })
    written.push(target)
    total += bytes.length
  }
  // Else a power cut might leave empty files, which look as if all were there.
  await flushToDisk(written)
  return { files: written.length, bytes: total }
}

/** What the bundle's directory lists, once all of it was found in order. */
export function zipEntries(zip: Buffer): ZipEntry[] {
  const end = endOf(zip)
  const [count, size, offset] = [zip.readUInt16LE(end + 10), zip.readUInt32LE(end + 12), zip.readUInt32LE(end + 16)]
  if (count === 0xffff || size === 0xffffffff || offset === 0xffffffff) {
    throw new Error('a zip64 bundle, which the UI never is')
  }
  if (count > MAX_ENTRIES) throw new Error(`${count} entries, past ${MAX_ENTRIES}`)
  if (offset + size > end) throw new Error('a directory past the end of the zip')

  const entries: ZipEntry[] = []
  let unpacked = 0
  let at = offset
  for (let index = 0; index < count; index++) {
    if (at + LISTED.size > zip.length || zip.readUInt32LE(at) !== LISTED.signature) {
      throw new Error(`entry ${index}: not a directory record`)
    }
    const [nameLength, extra, comment] = [28, 30, 32].map(place => zip.readUInt16LE(at + place)) as [
      number,
      number,
      number,
    ]
    const name = entryName(zip.toString('utf8', at + LISTED.size, at + LISTED.size + nameLength))
    const entry: ZipEntry = {
      name,
      method: zip.readUInt16LE(at + 10),
      crc: zip.readUInt32LE(at + 16),
      packed: zip.readUInt32LE(at + 20),
      size: zip.readUInt32LE(at + 24),
      offset: zip.readUInt32LE(at + 42),
      dir: name.endsWith('/'),
    }
    if (zip.readUInt16LE(at + 8) & 1) throw new Error(`${name}: encrypted`)
    if (entry.method !== STORED && entry.method !== DEFLATED) {
      throw new Error(`${name}: compression method ${entry.method}`)
    }
    const problem = entryNameProblem(name)
    if (problem) throw new Error(problem)
    unpacked += entry.size
    if (unpacked > MAX_UNPACKED_BYTES) throw new Error(`more than ${MAX_UNPACKED_BYTES} bytes unpacked`)
    entries.push(entry)
    at += LISTED.size + nameLength + extra + comment
  }
  refuseCollisions(entries)
  return entries
}

const inflated = promisify<Buffer, { maxOutputLength: number }, Buffer>(inflateRaw)

async function entryBytes(zip: Buffer, { name, offset, method, packed, size, crc }: ZipEntry): Promise<Buffer> {
  if (offset + LOCAL.size > zip.length || zip.readUInt32LE(offset) !== LOCAL.signature) {
    throw new Error(`${name}: no local header`)
  }
  const start = offset + LOCAL.size + zip.readUInt16LE(offset + 26) + zip.readUInt16LE(offset + 28)
  if (start + packed > zip.length) throw new Error(`${name}: past the end of the zip`)
  const data = zip.subarray(start, start + packed)
  // It stops as soon as there would be more than was declared.
  const bytes = method === STORED ? data : await inflated(data, { maxOutputLength: Math.max(1, size) })
  if (bytes.length !== size) throw new Error(`${name}: ${bytes.length} bytes where its directory says ${size}`)
  if (crc32(bytes) !== crc) throw new Error(`${name}: its CRC does not match`)
  return bytes
}

function entryName(raw: string): string {
  return raw.replaceAll('\\', '/')
}

/** Why no entry may have this name, or null. */
function entryNameProblem(name: string): string | null {
  if (name === '') return 'an entry with no name'
  if (/[\u0000-\u001f:]/.test(name)) {
    return `an entry named ${JSON.stringify(name)} (a colon or a control character)`
  }
  if (name.startsWith('/')) return `an entry at an absolute path (${name})`
  const leaves = withoutSlash(name)
    .split('/')
    .some(part => part === '' || part === '.' || part === '..')
  return leaves ? `an entry outside the bundle (${name})` : null
}

/** The directory's end record, the last one of the file: a comment may follow it. */
function endOf(zip: Buffer): number {
  const first = Math.max(0, zip.length - END.size - COMMENT_MOST)
  for (let at = zip.length - END.size; at >= first; at--) if (zip.readUInt32LE(at) === END.signature) return at
  throw new Error('not a zip (no end of its directory)')
}

/** Some systems take names that differ in capitals for one. */
function refuseCollisions(entries: ZipEntry[]): void {
  const seen = new Set<string>()
  for (const { name, dir } of entries) {
    const key = withoutSlash(name).toLowerCase()
    if (!dir && seen.has(key)) throw new Error(`${name} twice (or in two cases)`)
    seen.add(key)
  }
}

function withoutSlash(name: string): string {
  return name.replace(/\/$/, '')
}
