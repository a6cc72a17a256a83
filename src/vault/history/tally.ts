import type { SaveRow } from './save-row.ts'

/** How many saves people and agents made, and when. */
export type Tally = {
  person: number
  agent: number
  /** Saves that kept a clash side by side. */
  split: number
  /** Automatic merges. */
  auto: number
  who: Record<string, number>
  /** By local day, the month counted from 0. */
  days: Record<string, number>
}

export function emptyTally(): Tally {
  return { person: 0, agent: 0, split: 0, auto: 0, who: {}, days: {} }
}

export function tallyAdd(tally: Tally, row: SaveRow): void {
  const maker = row.by === 'agent' ? 'agent' : 'person'
  tally[maker]++
  if (row.message.trim().startsWith('superposition: ')) tally.split++
  else if (row.merge) tally.auto++
  count(tally.who, whoKey(row))
  const date = new Date(row.date)
  if (!Number.isNaN(date.getTime())) count(tally.days, `${date.getFullYear()}-${date.getMonth()}-${date.getDate()}`)
}

export function tallySum(a: Tally, b: Tally): Tally {
  return {
    person: a.person + b.person,
    agent: a.agent + b.agent,
    split: a.split + b.split,
    auto: a.auto + b.auto,
    who: sumByKey(a.who, b.who),
    days: sumByKey(a.days, b.days),
  }
}

/** The time zone that decides on which day a save falls. */
export function tallyZone(): string {
  return Intl.DateTimeFormat().resolvedOptions().timeZone ?? ''
}

function whoKey(row: SaveRow): string {
  if (row.by !== 'agent') return `p|u:${row.author ?? ''}`
  return row.agent ? `a|n:${row.agent}` : `a|u:${row.author ?? ''}`
}

function count(counts: Record<string, number>, key: string): void {
  counts[key] = (counts[key] ?? 0) + 1
}

function sumByKey(a: Record<string, number>, b: Record<string, number>): Record<string, number> {
  const sum = { ...a }
  for (const [key, number] of Object.entries(b)) sum[key] = (sum[key] ?? 0) + number
  return sum
}
