/*
 * Builds a zip in memory whose directory can contradict the data it lists. One loop writes each
 * entry's local header, name and data, and collects its directory record alongside. Those records
 * and the end record come last, when all offsets are known. Overrides such as `size` or `crc`
 * change only the directory, not the data.
 */
import { crc32, deflateRawSync } from 'node:zlib'

/** An entry as its directory tells of it; what is left out is right. */
export type Zipped = {
  name: string
  text?: string
  stored?: true
  size?: number
  crc?: number
  flags?: number
  method?: number
}

/** A zip of these entries, with whatever faults they were given. */
export function zipped(entries: Zipped[], end: { count?: number; comment?: Buffer } = {}): Buffer {
  const parts: Buffer[] = []
  const listed: Buffer[] = []
  let offset = 0
  for (const { name, text = '', stored, size, crc, flags = 0, method } of entries) {
    const content = Buffer.from(text)
    const packed = stored ? content : deflateRawSync(content)
    const local = record(0x04034b50, 30, [[26, 2, Buffer.byteLength(name)]])
    parts.push(local, Buffer.from(name), packed)
    const about = record(0x02014b50, 46, [
      [8, 2, flags],
      [10, 2, method ?? (stored ? 0 : 8)],
      [16, 4, crc ?? crc32(content)],
      [20, 4, packed.length],
      [24, 4, size ?? content.length],
      [28, 2, Buffer.byteLength(name)],
      [42, 4, offset],
    ])
    listed.push(about, Buffer.from(name))
    // The next local header begins here: a stored `a.txt` holding `hi` takes 30 + 5 + 2 bytes, so
    // the second entry is listed at 37.
    offset += local.length + Buffer.byteLength(name) + packed.length
  }
  const directory = Buffer.concat(listed)
  const last = record(0x06054b50, 22, [
    [10, 2, end.count ?? entries.length],
    [12, 4, directory.length],
    [16, 4, offset],
  ])
  return Buffer.concat([...parts, directory, last, end.comment ?? Buffer.alloc(0)])
}

function record(signature: number, size: number, fields: [at: number, bytes: number, value: number][]): Buffer {
  const bytes = Buffer.alloc(size)
  bytes.writeUInt32LE(signature)
  // Bytes that no field names stay zero. A value too big for its width throws, as 65536 would in
  // two bytes.
  for (const [at, width, value] of fields) bytes.writeUIntLE(value, at, width)
  return bytes
}
