export const KIB = 1024
export const MIB = 1024 ** 2
export const GIB = 1024 ** 3
const UNITS = { b: 1, kb: KIB, mb: MIB, gb: GIB, tb: 1024 ** 4 }

/** A size in the words used for free space and downloads: whole KB and MB, GB with one decimal. */
export function fmtSize(bytes: number): string {
  if (bytes >= GIB) return `${(bytes / GIB).toFixed(1)} GB`
  if (bytes >= MIB) return `${Math.round(bytes / MIB)} MB`
  return `${Math.max(0, Math.round(bytes / KIB))} KB`
}

/** A file's size for a person: "1023 B", "1.5 KB", "100 MB". Anything that is no size reads as "0 B". */
export function formatBytes(bytes: unknown): string {
  if (typeof bytes !== 'number' || !Number.isFinite(bytes) || bytes < 0) return '0 B'
  if (bytes < KIB) return `${Math.round(bytes)} B`
  const units = ['KB', 'MB', 'GB', 'TB']
  let value = bytes / KIB
  let unit = 0
  while (value >= 1023.5 && unit < units.length - 1) {
    value /= KIB
    unit++
  }
  const shown = value >= 100 ? Math.round(value).toString() : value.toFixed(1).replace(/\.0$/, '')
  return `${shown} ${units[unit]}`
}

type ParsedSize = number | 'no limit' | 'unreadable'

/** Reads "700 MB", "2.5gb" or "off"; a number without a unit means GB. */
export function parseSize(text: unknown): ParsedSize {
  const word = String(text ?? '')
    .toLowerCase()
    .replace(/\s+/g, '')
  if (word === 'off' || word === 'none') return 'no limit'
  const read = /^(\d+(?:\.\d+)?)(b|kb|mb|gb|tb)?$/.exec(word)
  if (!read) return 'unreadable'
  return Math.round(Number(read[1]) * UNITS[(read[2] ?? 'gb') as keyof typeof UNITS])
}
