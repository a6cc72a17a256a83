// What processes use, as Linux counts it.
import { readdirSync, readFileSync } from 'node:fs'

/** The clock ticks in which it counts a process's time. */
const TICK_MS = 10

/** A process and all below it. */
export function familyOf(pid) {
  try {
    const lists = readdirSync(`/proc/${pid}/task`).map(thread =>
      readFileSync(`/proc/${pid}/task/${thread}/children`, 'utf8'),
    )
    return [pid, ...lists.join('').split(' ').filter(Boolean).flatMap(familyOf)]
  } catch {
    // It has ended since.
    return []
  }
}

/** The processor time that they and those that they outlived have used, in ms. */
export function processorMs(pids) {
  return pids.reduce((sum, pid) => {
    const fields = readFileSync(`/proc/${pid}/stat`, 'utf8')
      .replace(/^.*\) /s, '')
      .split(' ')
    return sum + fields.slice(11, 15).reduce((ticks, more) => ticks + Number(more), 0) * TICK_MS
  }, 0)
}
