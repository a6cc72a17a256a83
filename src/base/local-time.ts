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
