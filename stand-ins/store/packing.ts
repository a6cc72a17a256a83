import { deflateRawSync, inflateRawSync } from 'node:zlib'

/** Bytes as a store keeps them: packed where that saves room, and then `size` tells how many there were. */
export type Kept = { bytes: Buffer; size: number | null }

/** What is smaller saves nothing worth its time. */
const LEAST_BYTES = 400
/** Pictures and archives are packed already, which their beginning tells. */
const SAMPLE_BYTES = 16 * 1024
const MOST_SHARE = 0.9
/** Among so many bytes of what is packed are nearly all 256 values; texts, numbers and programs have fewer. */
const LOOK_BYTES = 1024
const VALUES_OF_PACKED = 246
/** Higher ones take longer, and spare some hundredths. */
const LEVEL = 4

export function pack(bytes: Buffer): Kept {
  const plain = { bytes, size: null }
  if (bytes.length < LEAST_BYTES || looksPacked(bytes)) return plain
  if (bytes.length > 2 * SAMPLE_BYTES && !isWorthIt(bytes.subarray(0, SAMPLE_BYTES))) return plain
  const packed = packedBytes(bytes)
  return packed.length < bytes.length * MOST_SHARE ? { bytes: packed, size: bytes.length } : plain
}

function looksPacked(bytes: Buffer): boolean {
  if (bytes.length < LOOK_BYTES) return false
  const start = (bytes.length - LOOK_BYTES) >> 1
  const isThere = new Uint8Array(256)
  let values = 0
  for (let at = start; at < start + LOOK_BYTES; at++) {
    const value = bytes[at]!
    if (isThere[value] === 0) values++
    isThere[value] = 1
  }
  return values >= VALUES_OF_PACKED
}

function isWorthIt(sample: Buffer): boolean {
  return packedBytes(sample).length < sample.length * MOST_SHARE
}

function packedBytes(bytes: Buffer): Buffer {
  return deflateRawSync(bytes, { level: LEVEL })
}

/** A store may be somebody else's work: what comes out is as much as it says, and no more than `most`. */
export function unpack({ bytes, size }: Kept, most: number): Buffer {
  if (size === null) return bytes
  const unpacked = inflateRawSync(bytes, { maxOutputLength: Math.min(size, most) })
  if (unpacked.length !== size) throw new Error('packed content is not as long as it says')
  return unpacked
}
