import { computed, signal } from '@preact/signals'

const MINUTE_MS = 60_000

/** Renewed by the minute: whatever tells a time is drawn anew, as it is then, in the time zone of then. */
export const minute = signal(0)

export function followMinutes(): void {
  const renew = () => void minute.value++
  setInterval(renew, MINUTE_MS)
  // The computer may have slept meanwhile.
  addEventListener('focus', renew)
}

const DAY = 86_400_000

/** This moment. Where it is read, it goes on with the minutes. */
export function present(): number {
  void minute.value
  return Date.now()
}

const timeZone = computed(() => {
  void minute.value
  return new Intl.DateTimeFormat().resolvedOptions().timeZone
})
const format = (options: Intl.DateTimeFormatOptions) => {
  const formatter = computed(() => new Intl.DateTimeFormat('en-GB', { ...options, timeZone: timeZone.value }))
  return (time: number) => formatter.value.format(time)
}
export const clock = format({ hour: '2-digit', minute: '2-digit' })
/** For two things of one minute. */
export const exactClock = format({ hour: '2-digit', minute: '2-digit', second: '2-digit' })
const weekday = format({ weekday: 'short' })
const longWeekday = format({ weekday: 'long' })
const shortDay = format({ day: 'numeric', month: 'short' })
const withYear = format({ day: 'numeric', month: 'short', year: 'numeric' })
export const month = format({ month: 'long' })
export const year = format({ year: 'numeric' })
export const longDay = format({ weekday: 'short', day: 'numeric', month: 'long' })

/** How many midnights ago it was. */
function daysAgo(time: number, now: number): number {
  return Math.round((new Date(now).setHours(0, 0, 0, 0) - new Date(time).setHours(0, 0, 0, 0)) / DAY)
}

/** "3 Dec", as short as it can be told from other days. */
export function day(time: number, now = present()): string {
  const ago = daysAgo(time, now)
  if (ago === 0) return 'today'
  if (ago === 1) return 'yesterday'
  return new Date(time).getFullYear() === new Date(now).getFullYear() || Math.abs(ago) < 180
    ? shortDay(time)
    : withYear(time)
}

/** "14:02" for today, else "3 Dec". */
export const dayOrClock = (time: number, now = present()): string =>
  daysAgo(time, now) === 0 ? clock(time) : day(time, now)

/** "14:02", "yesterday 17:40", "Wed 10:12", "3 Dec" */
export function when(time: number, now = present()): string {
  const ago = daysAgo(time, now)
  if (ago === 0) return clock(time)
  if (ago === 1) return `yesterday ${clock(time)}`
  return ago > 0 && ago < 7 ? `${weekday(time)} ${clock(time)}` : day(time, now)
}

/** When something ends that goes on now: "14:02", "tomorrow 09:00", "Wed 10:12" */
export function until(time: number, now = present()): string {
  const ahead = -daysAgo(time, now)
  if (ahead <= 0) return clock(time)
  return `${ahead === 1 ? 'tomorrow' : weekday(time)} ${clock(time)}`
}

/** "5 minutes ago", "yesterday", "on Monday", "on 3 Dec" */
export function since(time: number, now = present()): string {
  const minutes = Math.max(0, Math.round((now - time) / 60_000))
  const ago = daysAgo(time, now)
  if (minutes < 2) return 'just now'
  if (minutes < 60) return `${minutes} minutes ago`
  if (ago === 0) return `at ${clock(time)}`
  if (ago === 1) return 'yesterday'
  return `on ${ago < 7 ? longWeekday(time) : day(time, now)}`
}
