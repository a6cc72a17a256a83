import type { Save, Tally } from './bridge.ts'
import { day, month, present, year } from './dates.ts'

/** Where things stand on the line, from 0 at the first save to 1 at Now. */
type Scale = {
  bars: { at: number; high: number }[]
  labels: { at: number; text: string }[]
  of(save: Pick<Save, 'version' | 'date'>): number
  /** What lies there: a save by its number, or a moment. */
  lies(at: number): { number: number } | { time: number }
}

const DAY = 86_400_000
/** A line with fewer days or saves than this shows each save; else most of it would be empty. */
const FEW_DAYS = 14
const FEW_SAVES = 60
const MOST_BARS = 180
const LEAST_APART = 0.12

type Day = { time: number; saves: number }

export function scaleOf({ tip, tally }: Tally, now = present()): Scale {
  const days = Object.entries(tally.days)
    .map(([name, saves]): Day => ({ time: timeOfDay(name), saves }))
    .sort((a, b) => a.time - b.time)
  const first = days[0]?.time ?? now
  return tip <= FEW_SAVES || now - first < FEW_DAYS * DAY ? bySave(tip, days, now) : byDay(days, first, now)
}

/** A day of the tally: its month counts from 0. */
function timeOfDay(name: string): number {
  const [y, m, d] = name.split('-').map(Number)
  return new Date(y!, m!, d!).getTime()
}

function bySave(tip: number, days: Day[], now: number): Scale {
  const end = tip + 1
  const shown = Math.min(tip, MOST_BARS)
  let before = 0
  const labels = days.map(({ time, saves }) => {
    const at = (before + 1) / end
    before += saves
    return { at, text: day(time, now) }
  })
  return {
    bars: Array.from({ length: shown }, (_, index) => ({ at: (((index + 1) / shown) * tip) / end, high: 0.5 })),
    labels: apart(labels),
    of: ({ version }) => version / end,
    lies: at => ({ number: Math.max(1, Math.round(at * end)) }),
  }
}

function byDay(days: Day[], first: number, now: number): Scale {
  const span = now - first
  const wide = Math.ceil(span / DAY / MOST_BARS) * DAY
  const sums = new Map<number, number>()
  for (const { time, saves } of days) {
    const bar = Math.floor((time - first) / wide)
    sums.set(bar, (sums.get(bar) ?? 0) + saves)
  }
  const most = Math.max(...sums.values())
  const within = (at: number) => Math.min(1, Math.max(0, at))
  return {
    bars: [...sums].map(([bar, saves]) => ({
      at: within(((bar + 0.5) * wide) / span),
      high: 0.2 + 0.8 * Math.sqrt(saves / most),
    })),
    labels: apart(marksBetween(first, now).map(({ time, text }) => ({ at: within((time - first) / span), text }))),
    of: ({ date }) => within((Date.parse(date) - first) / span),
    lies: at => ({ time: first + at * span }),
  }
}

/** The beginnings of days, months or years, whichever are few enough to read. */
function marksBetween(first: number, now: number): { time: number; text: string }[] {
  const days = (now - first) / DAY
  const marks = [{ time: first, text: days > 700 ? year(first) : days > 60 ? month(first) : day(first, now) }]
  const next = new Date(first)
  next.setHours(0, 0, 0, 0)
  for (;;) {
    if (days > 700) next.setFullYear(next.getFullYear() + 1, 0, 1)
    else if (days > 60) next.setMonth(next.getMonth() + 1, 1)
    else next.setDate(next.getDate() + 7)
    const time = next.getTime()
    if (time >= now) return marks
    marks.push({ time, text: days > 700 ? year(time) : days > 60 ? month(time) : day(time, now) })
  }
}

/** Leaves out labels that would run into the one before, or into "Now". */
function apart(labels: Scale['labels']): Scale['labels'] {
  let last = Number.NEGATIVE_INFINITY
  return labels.filter(({ at }) => {
    if (at - last < LEAST_APART || at > 1 - LEAST_APART) return false
    last = at
    return true
  })
}
