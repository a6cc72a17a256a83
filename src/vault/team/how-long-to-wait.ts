const UNIT_MS = { s: 1000, m: 60_000, h: 3_600_000 }
const LONGEST_MS = 86_400_000

/** How long to wait, from a second to a day, as "90s" or "2h" or in milliseconds; null for any other time. */
export function waitMs(given: number | string | undefined, usual: number): number | null {
  if (given === undefined || given === '') return usual
  const [, number, unit] = /^(\d+)([smh])$/.exec(String(given).trim().toLowerCase()) ?? []
  const ms = typeof given === 'number' ? given : Number(number) * UNIT_MS[unit as 's']
  return ms >= UNIT_MS.s && ms <= LONGEST_MS ? ms : null
}
