import { uptime } from 'node:os'

const CLOCK_SLACK_MS = 30_000

/** Whether a process with this id exists, also when it belongs to somebody else. */
export function pidAlive(pid: number): boolean {
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}

/** Whether a process with this id exists that this person may signal: one of their own. */
export function ownPidAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

/**
 * Whether the process that wrote this id at `writtenAt` still runs. After a restart of the machine the same id may
 * belong to any program, so an id written before the machine started counts as gone.
 */
export function recordedPidAlive(pid: number, writtenAt: number, machineStartedAt = machineStart()): boolean {
  return writtenAt >= machineStartedAt - CLOCK_SLACK_MS && pidAlive(pid)
}

function machineStart(): number {
  return Date.now() - uptime() * 1000
}
