/** A moment as the clock here shows it: "2026-05-01 09:30". Empty for what is no date. */
export function localTime(date: string | number): string {
  return localSecond(date).slice(0, -3)
}

/** The same with its seconds: "2026-05-01 09:30:07". */
export function localSecond(date: string | number): string {
  const time = new Date(date)
  if (Number.isNaN(time.getTime())) return ''
  const two = (part: number) => String(part).padStart(2, '0')
  const day = [time.getFullYear(), two(time.getMonth() + 1), two(time.getDate())].join('-')
  return `${day} ${[time.getHours(), time.getMinutes(), time.getSeconds()].map(two).join(':')}`
}

/** The same for a file's name: "2026-05-01_09-30-07". */
export function formatTimestampForFilename(ms: number): string {
  return localSecond(ms).replace(' ', '_').replaceAll(':', '-')
}

const DAYS = ['sunday', 'monday', 'tuesday', 'wednesday', 'thursday', 'friday', 'saturday']

/**
 * The end of the day or minute that somebody means by "2027-01-31", "2027-01-31 14:05", "yesterday" or "tuesday", which
 * is the last one before today; null for any other text. By the clock here.
 */
export function timeAsked(text: string, now = new Date()): number | null {
  const words = text
    .trim()
    .toLowerCase()
    .replace(/^last /, '')
  const back = { today: 0, yesterday: 1 }[words] ?? daysSince(words, now)
  if (back !== undefined) return endOf(now.getFullYear(), now.getMonth(), now.getDate() - back)
  const [, year, month, day, hour, minute] =
    /^(\d{4})-(\d\d)-(\d\d)(?:[ t](\d\d?):(\d\d))?$/.exec(words)?.map(Number) ?? []
  if (!year || !month || !day) return null
  const date = new Date(year, month - 1, day)
  if (date.getMonth() !== month - 1) return null
  return hour === undefined || Number.isNaN(hour)
    ? endOf(year, month - 1, day)
    : new Date(year, month - 1, day, hour, minute, 59, 999).getTime()
}

function daysSince(name: string, now: Date): number | undefined {
  const day = DAYS.indexOf(name)
  return day < 0 ? undefined : (now.getDay() - day + 7) % 7 || 7
}

function endOf(year: number, month: number, day: number): number {
  return new Date(year, month, day + 1).getTime() - 1
}

/** Whether a moment is less than `ms` ago. One that lies ahead is not: the clock was set back since. */
export function isRecent(at: number, ms: number, now = Date.now()): boolean {
  // A file's time has parts of a millisecond, which the clock's has not.
  return Math.floor(at) <= now && now - at < ms
}
