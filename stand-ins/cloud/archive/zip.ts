/*
 * Lays files out as a zip whose length and offsets are reckoned from names and sizes alone, before
 * any content is read. Each file stands uncompressed behind a local header; then comes a list of
 * all files, and an end record that tells where the list begins. Headers are made on reading and
 * need a checksum of the whole file, which sumOf keeps so that the local header and the list can
 * share it.
 */
import { crc32 } from 'node:zlib'
import { type Archive, type ArchivedFile, type ArchivePart, archiveOf, filePart, madePart, modeOf } from './archive.ts'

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
    // The running size before a file is added is where its local header begins, and the list
    // points there.
    places.push(size)
    size += LOCAL_HEADER + names[index]!.length + file.size
  }
  const listSize = names.reduce((sum, name) => sum + LISTED_HEADER + name.length, 0)
  if (size + listSize + END > BYTES_MOST || files.length > ENTRIES_MOST) return undefined

  const sums = new Map<number, number>()
  // A sum costs a read of the whole file, so it is kept by index. A download that begins late may
  // reach the list first, and the sums are then reckoned there.
  const sumOf = (index: number) => {
    const sum = sums.get(index) ?? checksum(files[index]!)
    sums.set(index, sum)
    return sum
  }
  /** The fields that stand alike in both headers, from the version on. */
  const about = (index: number) => {
    // These 26 bytes and the signature make the 30 of a local header; with the 2 and 14 bytes that
    // `listed` adds they make its 46.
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
    // The mode goes in the upper 16 bits. For 0o100644, which is 0x81a4, the shift gives a
    // negative signed number; `>>> 0` turns it into 0x81a40000, which writeUInt32LE accepts.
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
  // Seconds are kept in steps of two to fit five bits: 59 is stored as 29 and reads back as 58.
  const time = (date.getUTCHours() << 11) | (date.getUTCMinutes() << 5) | (date.getUTCSeconds() >> 1)
  return ((day << 16) | time) >>> 0
}
