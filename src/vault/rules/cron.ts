/** One cron line of five fields, in UTC: the values each field names, ascending. */
type CronSpec = {
  minutes: number[]
  hours: number[]
  days: number[]
  months: number[]
  /** Sunday is 0. */
  weekdays: number[]
  anyDay: boolean
  anyWeekday: boolean
}

const MONTHS = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec']
const WEEKDAYS = ['sun', 'mon', 'tue', 'wed', 'thu', 'fri', 'sat']
/** How far a due minute is looked for: five years, so that 29 February is found. */
const DAYS_AHEAD = 1830

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR
/** Of each month, in a leap year. */
const LAST_DAYS = [31, 29, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31]

/** Why a line can't be a schedule; nothing when it is good. */
export function cronProblem(line: string): string | null {
  const spec = parseCron(line)
  if (!spec)
    return `"${line}" is not a cron line; it has five fields (minute hour day month weekday, UTC), for example "0 3 * * *"`
  return comesDue(spec) ? null : `"${line}" never comes due (no such day)`
}

/** Whether a line names any day of the years ahead. A file may hold thousands of lines: no calendar is walked for them. */
function comesDue({ days, months, anyDay, anyWeekday }: CronSpec): boolean {
  return anyDay || !anyWeekday || months.some(month => days[0]! <= LAST_DAYS[month - 1]!)
}

/** The earliest minute after `after` at which one of the lines comes due, in ms; malformed lines never do. */
export function nextCron(lines: readonly string[], after: number): number | null {
  let earliest: number | null = null
  for (const line of lines) {
    const spec = parseCron(line)
    const due = spec && nextOf(spec, after)
    if (due !== null && (earliest === null || due < earliest)) earliest = due
  }
  return earliest
}

function nextOf(spec: CronSpec, after: number): number | null {
  const start = Math.floor(after / MINUTE) * MINUTE + MINUTE
  const firstDay = Math.floor(start / DAY) * DAY
  for (let day = firstDay; day < firstDay + DAYS_AHEAD * DAY; day += DAY) {
    if (!isDueDay(spec, new Date(day))) continue
    for (const hour of spec.hours) {
      for (const minute of spec.minutes) {
        const due = day + hour * HOUR + minute * MINUTE
        if (due >= start) return due
      }
    }
  }
  return null
}

/** Day and weekday both narrowed means either of them, as cron has always read it. */
function isDueDay(spec: CronSpec, day: Date): boolean {
  if (!spec.months.includes(day.getUTCMonth() + 1)) return false
  const byDay = spec.days.includes(day.getUTCDate())
  const byWeekday = spec.weekdays.includes(day.getUTCDay())
  if (spec.anyDay) return spec.anyWeekday || byWeekday
  return spec.anyWeekday ? byDay : byDay || byWeekday
}

export function parseCron(line: string): CronSpec | null {
  const fields = line.trim().split(/\s+/)
  if (fields.length !== 5) return null
  const [minute, hour, day, month, weekday] = fields as [string, string, string, string, string]
  const minutes = field(minute, 0, 59)
  const hours = field(hour, 0, 23)
  const days = field(day, 1, 31)
  const months = field(month, 1, 12, MONTHS)
  const weekdays = field(weekday, 0, 7, WEEKDAYS)
  if (!minutes || !hours || !days || !months || !weekdays) return null
  return {
    minutes,
    hours,
    days,
    months,
    // Sunday may be written 0 or 7.
    weekdays: ascending(weekdays.map(value => value % 7)),
    anyDay: isAny(day),
    anyWeekday: isAny(weekday),
  }
}

/** The values that a field names; nothing when it is malformed. */
function field(text: string, lowest: number, highest: number, names: readonly string[] = []): number[] | null {
  const values: number[] = []
  for (const piece of text.split(',')) {
    const [range = '', step, ...more] = piece.split('/')
    if (more.length > 0 || (step !== undefined && !/^\d{1,2}$/.test(step))) return null
    const by = Number(step ?? 1)
    const [from, to] = ends(range, step !== undefined, lowest, highest, names)
    // A name or number that is none is NaN, which fails every comparison.
    if (!(by >= 1 && from >= lowest && to <= highest && from <= to)) return null
    for (let value = from; value <= to; value += by) values.push(value)
  }
  return ascending(values)
}

function ends(
  range: string,
  stepped: boolean,
  lowest: number,
  highest: number,
  names: readonly string[],
): [number, number] {
  if (isAny(range)) return [lowest, highest]
  const [first = '', last, ...more] = range.split('-')
  const from = numberOf(first, lowest, names)
  if (more.length > 0) return [Number.NaN, Number.NaN]
  if (last !== undefined) return [from, numberOf(last, lowest, names)]
  return [from, stepped ? highest : from]
}

function numberOf(text: string, lowest: number, names: readonly string[]): number {
  if (/^\d{1,2}$/.test(text)) return Number(text)
  const position = names.indexOf(text.toLowerCase())
  return position < 0 ? Number.NaN : position + lowest
}

function isAny(text: string): boolean {
  return text === '*' || text === '?'
}

function ascending(values: readonly number[]): number[] {
  return [...new Set(values)].sort((a, b) => a - b)
}
