import { formatBytes } from '../base/sizes.ts'
import { blobsTotalBytes, countBlobsAnew } from './blob-files.ts'
import { getDbFileBytes } from './database.ts'

/** How large the library may get; below 0 there is no limit. */
export type CaptureCaps = {
  blobCapBytes: number
  dbCapBytes: number
  /** "strict" refuses new images, "warn" tells the person, anything else makes room. */
  policy: string
}
export type CapReading = {
  blobBytes: number
  blobCapBytes: number
  dbBytes: number
  dbCapBytes: number
  over: boolean
}

export async function capReading({ blobCapBytes, dbCapBytes }: CaptureCaps, extraBytes = 0): Promise<CapReading> {
  if (overBy((await blobsTotalBytes()) + extraBytes, blobCapBytes) > 0) await countBlobsAnew()
  const blobBytes = (await blobsTotalBytes()) + extraBytes
  const dbBytes = getDbFileBytes()
  const over = overBy(blobBytes, blobCapBytes) + overBy(dbBytes, dbCapBytes) > 0
  return { blobBytes, blobCapBytes, dbBytes, dbCapBytes, over }
}

export function overBy(bytes: number, cap: number): number {
  return cap < 0 ? 0 : Math.max(0, bytes - cap)
}

export function capWords({ blobBytes, blobCapBytes, dbBytes, dbCapBytes }: CapReading): string {
  const ofImages = overBy(blobBytes, blobCapBytes) > 0 || dbCapBytes < 0
  if (ofImages) return `${formatBytes(blobBytes)} of its ${formatBytes(blobCapBytes)} limit`
  return `its index at ${formatBytes(dbBytes)} of its ${formatBytes(dbCapBytes)} limit`
}

/** Why an image of this size is not stored; null when it may be. */
export async function capRefusal(caps: CaptureCaps, incomingBytes: number): Promise<string | null> {
  if (caps.policy !== 'strict') return null
  const reading = await capReading(caps, incomingBytes)
  if (!reading.over) return null
  return `The capture library is full (${capWords(reading)}), so this capture was not saved. Delete or unpin old captures, or raise the limit in Settings, Capture.`
}
