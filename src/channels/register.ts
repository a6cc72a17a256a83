import type { Caller, Channels } from '../desktop/desktop.ts'
import type { Person } from './person.ts'
import { type HandlersOf, type Marks, type Push, person, type Table } from './table.ts'

/** What the channels need of the windows. */
export type Windows = {
  channels: Channels
  personOf(caller: Caller): Person
  /** Pushes to the main window's page, or to every window's; one that is gone is skipped. */
  push(to: Push['to'], channel: string, ...payload: unknown[]): void
}
type Run = (...args: unknown[]) => unknown

/** Puts every handler on its channel. */
export function register<T extends Table>(windows: Windows, table: T, handlers: HandlersOf<T>): void {
  for (const [name, entry] of Object.entries(table)) {
    const run = (handlers as Record<string, Run>)[name]!
    if (entry.kind === 'request') windows.channels.answer(entry.channel, answering(windows, entry.marks, run))
    if (entry.kind === 'send') windows.channels.hear(entry.channel, answering(windows, entry.marks, run))
    if (entry.kind === 'push') relay(windows, entry, run)
  }
}

function answering({ personOf }: Windows, marks: Marks, run: Run) {
  return (caller: Caller, ...sent: unknown[]) => {
    const left = [...sent]
    return run(...marks.map(mark => (mark === person ? personOf(caller) : mark(left.shift()))))
  }
}

/** Joins the event's listeners once: at the start, or when a page first asks for it. */
function relay(windows: Windows, { channel, to, armedBy }: Push, join: Run): void {
  const tell = (...payload: unknown[]) => windows.push(to, channel, ...payload)
  if (!armedBy) return void join(tell)
  let armed = false
  windows.channels.answer(armedBy, () => {
    if (!armed) {
      armed = true
      join(tell)
    }
    return true
  })
}
