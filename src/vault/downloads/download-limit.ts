import { statfs } from 'node:fs/promises'
import { fmtSize, GIB } from '../../base/sizes.ts'
import { keepEngineSetting, readEngineSettings } from '../../install/engine-settings.ts'
import { freeSpacePathFor } from '../engine/free-space.ts'

export const DOWNLOAD_LIMIT_DEFAULT = 100 * GIB

/** The most bytes that a download may bring without being asked; null when the limit is off. */
export function downloadLimitGet(): { limit: number | null; isDefault: boolean } {
  const { downloadLimit } = readEngineSettings()
  if (downloadLimit === undefined) return { limit: DOWNLOAD_LIMIT_DEFAULT, isDefault: true }
  return { limit: downloadLimit === null ? null : Number(downloadLimit), isDefault: false }
}

export function downloadLimitSet(
  limit: number | null,
): { ok: true; limit: number | null } | { ok: false; limit: null; error: string } {
  if (limit !== null && !(Number.isFinite(limit) && limit >= 0)) {
    return { ok: false, limit: null, error: 'a download limit is a size, or off' }
  }
  keepEngineSetting('downloadLimit', limit)
  return { ok: true, limit }
}

/** Whether a download may start, and if not, why. */
type DownloadVerdict =
  | { go: true; bytes: number; limit: number | null; free: number | null }
  | {
      go: false
      code: 'no_room' | 'over_limit'
      bytes: number
      limit: number | null
      free: number | null
      error: string
    }

/** Judges a download of a known size; `yes` lifts the limit, never the disk. */
export function downloadVerdict(bytes: number, free: number | null, yes = false): DownloadVerdict {
  const { limit } = downloadLimitGet()
  const sizes = { bytes, limit, free }
  if (free !== null && bytes > free) {
    const error = `this brings down ${fmtSize(bytes)} and this disk has ${fmtSize(free)} free: nothing moved`
    return { go: false, code: 'no_room', ...sizes, error }
  }
  if (!yes && limit !== null && bytes > limit) {
    const error = `this brings down ${fmtSize(bytes)}, over your download limit of ${fmtSize(limit)}: nothing moved. Take it all this once (yes), take only some folders (only), or get a few files out instead (extract); \`quarn config download-limit off\` stops asking on this machine`
    return { go: false, code: 'over_limit', ...sizes, error }
  }
  return { go: true, ...sizes }
}

/** A refusal of something that downloads; when the download is what was refused, with its weight and what stands against it. */
export type DownloadRefused = {
  ok: false
  error: string
  code?: string
  bytes?: number
  limit?: number | null
  free?: number | null
}

/** The refusal of a download of a known size, when it may not start; `yes` lifts the limit, never the disk. */
export function downloadRefusal(bytes: number, free: number | null, yes?: boolean): DownloadRefused | undefined {
  const verdict = downloadVerdict(bytes, free, yes)
  if (verdict.go) return undefined
  const { go: _, ...refusal } = verdict
  return { ok: false, ...refusal }
}

type UnknownSizeVerdict =
  { go: true; note: string } | { go: false; code: 'no_room'; floor: number; free: number; error: string }

/** Judges a download whose size nobody knows yet: some of the disk must stay free. */
export function unknownSizeVerdict(free: number | null, disk: number | null): UnknownSizeVerdict {
  const floor = unknownSizeFloor(disk)
  if (free === null || free >= floor) return { go: true, note: 'size not known yet' }
  const error = `the size of this download is not known yet, and this disk has ${fmtSize(free)} free, under the ${fmtSize(floor)} kept free for a download of unknown size: nothing moved`
  return { go: false, code: 'no_room', floor, free, error }
}

/** The free space below which a download of unknown size is refused. */
export function unknownSizeFloor(disk: number | null): number {
  return Math.max(2 * GIB, disk !== null && Number.isFinite(disk) ? Math.floor(disk * 0.05) : 0)
}

/** The size of the disk that holds a path, or null when that cannot be told. */
export async function diskBytesFor(path: string): Promise<number | null> {
  const set = process.env.VELLORAN_DISK_BYTES
  if (set && Number.isFinite(Number(set))) return Number(set)
  if (process.env.VELLORAN_FREE_BYTES) return null
  try {
    const { blocks, bsize } = await statfs(freeSpacePathFor(path))
    return Number.isFinite(blocks * bsize) ? blocks * bsize : null
  } catch {
    return null
  }
}
