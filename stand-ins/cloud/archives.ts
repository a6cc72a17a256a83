import { crc32 } from 'node:zlib'

/**
 * An archive that is never built: its length is known from the sizes of the files, and each part makes its bytes when
 * they are asked for. A download can so begin anywhere, and costs no room on the disk.
 */
export type Archive = { total: number; parts: ArchivePart[] }
type ArchivePart = { size: number; read(start: number, end: number): Iterable<Buffer> }

export type ArchivedFile = {
  path: string
  size: number
  executable?: true
  read(start: number, end: number): Buffer
}

function modeOf({ executable }: ArchivedFile): number {
  return executable ? 0o755 : 0o644
}

/** The store keeps large content in parts of this size, and reads each of them whole. */
const CHUNK = 4 * 1024 * 1024

function archiveOf(parts: ArchivePart[]): Archive {
  return { total: parts.reduce((sum, part) => sum + part.size, 0), parts }
}

/** The archive's bytes from a place on. */
export function* archiveFrom({ parts }: Archive, from: number): Generator<Buffer> {
  let at = 0
  for (const part of parts) {
    if (at + part.size > from) yield* part.read(Math.max(0, from - at), part.size)
    at += part.size
  }
}

/** A part of known length whose bytes are made when they are first read. */
function madePart(size: number, make: () => Buffer): ArchivePart {
  return { size, read: (start, end) => [make().subarray(start, end)] }
}

export function filePart(file: ArchivedFile): ArchivePart {
  return {
    size: file.size,
    *read(start, end) {
      for (let at = start; at < end; at += CHUNK) yield file.read(at, Math.min(at + CHUNK, end))
    },
  }
}

const BLOCK = 512
const NAME_MOST = 100
const SIZE_MOST = 0o77777777777

/** A tar of plain files. Long names and sizes stand in an extended header before their file. */
export function tarOf(files: ArchivedFile[], time: number): Archive {
  const parts = files.flatMap(file => {
    const head = () => headerOf(file, time)
    const headSize = isPlain(file) ? BLOCK : head().length
    return [madePart(headSize, head), filePart(file), madePart(restOfBlock(file.size), () => fill(file.size))]
  })
  return archiveOf([...parts, madePart(2 * BLOCK, () => Buffer.alloc(2 * BLOCK))])
}

function isPlain({ path, size }: ArchivedFile): boolean {
  return Buffer.byteLength(path) <= NAME_MOST && size <= SIZE_MOST
}

function headerOf(file: ArchivedFile, time: number): Buffer {
  const name = Buffer.from(file.path)
  if (isPlain(file)) return block(name, file.size, time, '0', modeOf(file))
  const records = Buffer.from(record('path', file.path) + record('size', String(file.size)))
  const extended = [block(Buffer.from('extended'), records.length, time, 'x'), records, fill(records.length)]
  return Buffer.concat([
    ...extended,
    block(name.subarray(0, NAME_MOST), Math.min(file.size, SIZE_MOST), time, '0', modeOf(file)),
  ])
}

/** A record tells its own length, the digits of that length included. */
function record(key: string, value: string): string {
  const rest = ` ${key}=${value}\n`
  let length = Buffer.byteLength(rest)
  while (length !== Buffer.byteLength(rest) + String(length).length)
    length = Buffer.byteLength(rest) + String(length).length
  return `${length}${rest}`
}

function block(name: Buffer, size: number, time: number, type: string, mode = 0o644): Buffer {
  const bytes = Buffer.alloc(BLOCK)
  name.copy(bytes, 0)
  bytes.write(`${mode.toString(8).padStart(7, '0')}\0`, 100)
  bytes.write('0000000\0', 108)
  bytes.write('0000000\0', 116)
  bytes.write(`${size.toString(8).padStart(11, '0')}\0`, 124)
  bytes.write(
    `${Math.floor(time / 1000)
      .toString(8)
      .padStart(11, '0')}\0`,
    136,
  )
  bytes.write('        ', 148)
  bytes.write(type, 156)
  bytes.write('ustar\x0000', 257)
  const sum = bytes.reduce((total, byte) => total + byte, 0)
  bytes.write(`${sum.toString(8).padStart(6, '0')}\0 `, 148)
  return bytes
}

function fill(size: number): Buffer {
  return Buffer.alloc(restOfBlock(size))
}

function restOfBlock(size: number): number {
  return (BLOCK - (size % BLOCK)) % BLOCK
}

const LOCAL_HEADER = 30
const LISTED_HEADER = 46
const END = 22
/** Only then do programs read who may run a file. */
const MADE_ON_UNIX = 3
const REGULAR_FILE = 0o100000
const BYTES_MOST = 0xffff_ffff
const ENTRIES_MOST = 0xffff

/** A zip of stored files, or undefined when they are more than the plain format holds. */
export function zipOf(files: ArchivedFile[], time: number): Archive | undefined {
  const names = files.map(file => Buffer.from(file.path))
  const places: number[] = []
  let size = 0
  for (const [index, file] of files.entries()) {
    places.push(size)
    size += LOCAL_HEADER + names[index]!.length + file.size
  }
  const listSize = names.reduce((sum, name) => sum + LISTED_HEADER + name.length, 0)
  if (size + listSize + END > BYTES_MOST || files.length > ENTRIES_MOST) return undefined

  const sums = new Map<number, number>()
  const sumOf = (index: number) => {
    const sum = sums.get(index) ?? checksum(files[index]!)
    sums.set(index, sum)
    return sum
  }
  /** The fields that stand alike in both headers, from the version on. */
  const about = (index: number) => {
    const fields = Buffer.alloc(26)
    fields.writeUInt16LE(20, 0)
    fields.writeUInt16LE(0x0800, 2) // names are UTF-8
    fields.writeUInt32LE(dosTime(time), 6)
    fields.writeUInt32LE(sumOf(index), 10)
    fields.writeUInt32LE(files[index]!.size, 14)
    fields.writeUInt32LE(files[index]!.size, 18)
    fields.writeUInt16LE(names[index]!.length, 22)
    return fields
  }
  const local = (index: number) => Buffer.concat([signature(0x04034b50), about(index), names[index]!])
  const listed = (index: number) => {
    const rest = Buffer.alloc(14)
    rest.writeUInt32LE(((REGULAR_FILE | modeOf(files[index]!)) << 16) >>> 0, 6)
    rest.writeUInt32LE(places[index]!, 10)
    return Buffer.concat([signature(0x02014b50), Buffer.from([20, MADE_ON_UNIX]), about(index), rest, names[index]!])
  }
  const end = Buffer.concat([signature(0x06054b50), Buffer.alloc(END - 4)])
  end.writeUInt16LE(files.length, 8)
  end.writeUInt16LE(files.length, 10)
  end.writeUInt32LE(listSize, 12)
  end.writeUInt32LE(size, 16)

  const parts = files.flatMap((file, index): ArchivePart[] => {
    return [madePart(LOCAL_HEADER + names[index]!.length, () => local(index)), filePart(file)]
  })
  const list = madePart(listSize, () => Buffer.concat(files.map((_, index) => listed(index))))
  return archiveOf([...parts, list, madePart(END, () => end)])
}

function checksum(file: ArchivedFile): number {
  let sum = 0
  for (const bytes of filePart(file).read(0, file.size)) sum = crc32(bytes, sum)
  return sum
}

function signature(value: number): Buffer {
  const bytes = Buffer.alloc(4)
  bytes.writeUInt32LE(value)
  return bytes
}

function dosTime(ms: number): number {
  const date = new Date(ms)
  const day = ((date.getUTCFullYear() - 1980) << 9) | ((date.getUTCMonth() + 1) << 5) | date.getUTCDate()
  const time = (date.getUTCHours() << 11) | (date.getUTCMinutes() << 5) | (date.getUTCSeconds() >> 1)
  return ((day << 16) | time) >>> 0
}
