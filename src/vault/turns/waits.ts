import { eventList } from '../../base/event-list.ts'

const TELL_AFTER_MS = 1000

const waits = eventList<[what: string | undefined]>()

/** Hears what an operation waits for, and of the end of that wait. */
export const onWait = waits.on

/** Tells what is waited for once that takes longer than a moment. Answers what ends the wait. */
export function beginWait(what: string): () => void {
  let told = false
  const timer = setTimeout(() => {
    told = true
    waits.tell(what)
  }, TELL_AFTER_MS).unref()
  return () => {
    clearTimeout(timer)
    if (told) waits.tell(undefined)
    told = false
  }
}
