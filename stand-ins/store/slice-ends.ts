/**
 * Where large content is cut into slices. The bytes themselves say so, by the last 32 before a cut: what is put in or taken
 * out changes the slice that it lies in, and moves no cut after it.
 */
const LEAST_BYTES = 192 * 1024
export const MOST_SLICE_BYTES = 1024 * 1024
/** A slice ends where this many of the sum's 32 bits are zero: after 64 KB more than the least, on average. */
const ZERO_BITS = 16

/** A number for each byte. With others every large file would be kept whole once more, here and on the vault. */
const GEAR = Int32Array.from({ length: 256 }, (_, byte) => {
  let mixed = Math.imul(byte + 1, 0x9e3779b1)
  mixed = Math.imul(mixed ^ (mixed >>> 15), 0x85ebca6b)
  mixed = Math.imul(mixed ^ (mixed >>> 13), 0xc2b2ae35)
  return mixed ^ (mixed >>> 16)
})

/** Where the slice ends that begins at `start`. `bytes` holds the longest slice there may be, or all that is left. */
export function endOfSlice(bytes: Uint8Array, start: number): number {
  const last = Math.min(bytes.length, start + MOST_SLICE_BYTES)
  let sum = 0
  for (let at = start + LEAST_BYTES; at < last; ) {
    sum = ((sum << 1) + GEAR[bytes[at++]!]!) | 0
    if (sum >>> (32 - ZERO_BITS) === 0) return at
  }
  return last
}
