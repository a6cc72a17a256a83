const UNIT_MS = { s: 1000, m: 60_000, h: 3_600_000, d: 86_400_000, w: 604_800_000 }

/** The shortest and the longest time that a tag, a post or a thread can be given. */
const SHORTEST_MS = 60_000
const LONGEST_MS = 400 * UNIT_MS.d

/** A duration as people type it ("90m", "1w 2d") in milliseconds; null for any that is no time from a minute to 400 days. */
export function parseDuration(text: unknown): number | null {
  if (typeof text !== 'string') return null
  const typed = text.toLowerCase().replace(/\s+/g, '')
  if (!/^(?:\d+(?:\.\d+)?[smhdw])+$/.test(typed)) return null
  const parts = [...typed.matchAll(/([\d.]+)([smhdw])/g)]
  const ms = Math.round(parts.reduce((sum, [, number, unit]) => sum + Number(number) * UNIT_MS[unit as 's'], 0))
  return lifetimeMs(ms)
}

/** The same for a time that is given as people type it or in milliseconds. */
export function lifetimeMs(given: number | string): number | null {
  if (typeof given === 'string') return parseDuration(given)
  return Number.isInteger(given) && given >= SHORTEST_MS && given <= LONGEST_MS ? given : null
}
