import { type Refused, refused } from './refused.ts'

const UNIT_MS = { s: 1000, m: 60_000, h: 3_600_000, d: 86_400_000, w: 604_800_000 }

/** The shortest and the longest time that a tag, a post or a thread can be given. */
const SHORTEST_MS = 60_000
const LONGEST_DAYS = 400
export const LIFETIMES = `from a minute to ${LONGEST_DAYS} days`

/** A duration as people type it ("90m", "1w 2d") in milliseconds; null for one that nothing can last. */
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
  return Number.isInteger(given) && given >= SHORTEST_MS && given <= LONGEST_DAYS * UNIT_MS.d ? given : null
}

export function notALifetime(given: number | string, what: 'a tag' | 'an entry' | 'a thread'): Refused {
  return refused(`"${given}" is not a time ${what} can last: a duration ${LIFETIMES}, like 90m, 8h, 2d or 1w`)
}

/** How long to wait, from a second to a day, as "90s" or "2h" or in milliseconds; null for any other time. */
export function waitMs(given: number | string | undefined, usual: number): number | null {
  if (given === undefined || given === '') return usual
  const [, number, unit] = /^(\d+)([smh])$/.exec(String(given).trim().toLowerCase()) ?? []
  const ms = typeof given === 'number' ? given : Number(number) * UNIT_MS[unit as 's']
  return ms >= UNIT_MS.s && ms <= UNIT_MS.d ? ms : null
}
