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
