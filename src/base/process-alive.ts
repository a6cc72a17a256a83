import { readFileSync, readlinkSync } from 'node:fs'
import { hostname, uptime } from 'node:os'

const CLOCK_SLACK_MS = 30_000

/** Whether a process with this id exists, also when it belongs to somebody else. */
export function processAlive(pid: number): boolean {
  try {
    process.kill(pid, 0)
    return !hasEnded(pid)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}

/** Whether a process with this id exists that this person may signal: one of their own. */
export function ownPidAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0) && !hasEnded(pid)
  } catch {
    return false
  }
}

/**
 * Whether the process that wrote this id at `writtenAt` still runs. After a restart of the machine the same id may
 * belong to any program, so an id written before the machine started counts as gone.
 */
export function recordedPidAlive(pid: number, writtenAt: number): boolean {
  return writtenAt >= machineStart() - CLOCK_SLACK_MS && processAlive(pid)
}

/** On Linux a process that has ended keeps its id until its parent asks how, which in a container may be never. */
function hasEnded(pid: number): boolean {
  try {
    // The state follows the program's name, which stands in brackets.
    return /^[ZX]/.test(readFileSync(`/proc/${pid}/stat`, 'latin1').split(') ').at(-1)!)
  } catch {
    return false
  }
}

let computer: string | undefined

/** Where process ids count: this computer, or the container in which this process runs. */
export function thisComputer(): string {
  if (computer === undefined) {
    computer = hostname()
    try {
      computer += ` ${readlinkSync('/proc/self/ns/pid')}`
    } catch {}
  }
  return computer
}

function machineStart(): number {
  return Date.now() - uptime() * 1000
}
