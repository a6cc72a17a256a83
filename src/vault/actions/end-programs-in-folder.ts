import { readdirSync, readFileSync, readlinkSync } from 'node:fs'
import { isInFolder, realPlace } from '../../install/path-key.ts'

const ROUNDS = 5

/**
 * Ends what works in a run's folder and has left the process group of its step, as `setsid` does. What has a terminal is
 * a person's, who looks around there. Only Linux tells where a program works.
 */
export function endProgramsIn(folder: string): void {
  if (process.platform !== 'linux') return
  // One may start another while it is ended.
  for (let round = 0; round < ROUNDS; round++) {
    const found = programsIn(realPlace(folder))
    if (found.length === 0) return
    for (const pid of found) {
      try {
        process.kill(pid, 'SIGKILL')
      } catch {}
    }
  }
}

function programsIn(folder: string): number[] {
  const ids = readdirSync('/proc').filter(name => /^\d+$/.test(name) && Number(name) !== process.pid)
  return ids.filter(id => worksIn(id, folder)).map(Number)
}

function worksIn(id: string, folder: string): boolean {
  try {
    if (!isInFolder(readlinkSync(`/proc/${id}/cwd`), folder)) return false
    // Behind the name, which stands in brackets: state, parent, group, session and terminal.
    const [state, , , , terminal] = readFileSync(`/proc/${id}/stat`, 'latin1').split(') ').at(-1)!.split(' ')
    return state !== 'Z' && terminal === '0'
  } catch {
    return false
  }
}
