const SECONDS = { s: 1, m: 60, h: 3600, d: 86_400, w: 604_800, M: 2_592_000, y: 31_536_000 }
const ISO = /^\d{4}(-\d{2}(-\d{2}([T ]\d{2}:\d{2}(:\d{2}(\.\d+)?)?(Z|[+-]\d{2}:?\d{2})?)?)?)?$/i

/** A bound as callers give it, in seconds since 1970. One that is no time is no bound. */
export function resolveTimeFilter(value: unknown): number | undefined {
  if (typeof value === 'number') return Number.isFinite(value) ? Math.floor(value) : undefined
  return typeof value === 'string' ? parseRelativeTime(value) : undefined
}

/** Reads "7d" (an age; "m" are minutes and "M" months), a date, or seconds since 1970. */
export function parseRelativeTime(text: string, now = Date.now()): number | undefined {
  const word = text.trim()
  const age = /^(\d+)\s*([smhdwMy])$/.exec(word)
  if (age) return Math.floor(now / 1000) - Number(age[1]) * SECONDS[age[2] as keyof typeof SECONDS]
  const date = ISO.test(word) ? Date.parse(word) : Number.NaN
  if (!Number.isNaN(date)) return Math.floor(date / 1000)
  return /^-?\d+(\.\d+)?$/.test(word) ? Math.floor(Number(word)) : undefined
}
