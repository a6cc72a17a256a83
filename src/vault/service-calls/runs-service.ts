import { readFileSync } from 'node:fs'

/** Whether a process was started as a background service; null where its command line can't be read. */
export function runsService(pid: number): boolean | null {
  try {
    return /\bservice run\s*$/.test(commandLine(pid))
  } catch {
    return null
  }
}

function commandLine(pid: number): string {
  if (process.platform === 'linux') return readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ')
  // Loaded only here: it takes longer than all else that the quick commands load.
  const { execFileSync } = process.getBuiltinModule('node:child_process')
  return execFileSync('ps', ['-o', 'command=', '-p', String(pid)], { encoding: 'utf8' })
}
