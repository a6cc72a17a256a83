import { signal } from '@preact/signals'

const MINUTE_MS = 60_000

/** Renewed by the minute: whatever tells a time is drawn anew, as it is then, in the time zone of then. */
export const minute = signal(0)

export function followMinutes(): void {
  const renew = () => void minute.value++
  setInterval(renew, MINUTE_MS)
  // The computer may have slept meanwhile.
  addEventListener('focus', renew)
}
