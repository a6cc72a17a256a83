import { execFile } from 'node:child_process'
import { systemProgram } from '../../base/system-program.ts'

export type Ended = {
  /** Absent when the program did not start or was stopped at its time limit. */
  status?: number
  out: string
  errors: string
  /** Why it did not start. */
  failure?: string
}
/** A program by its path, or one of Windows' own by its name. */
export type RunCommand = (program: string, args: string[], limitMs?: number) => Promise<Ended>

const MOST_OUTPUT = 5 * 1024 ** 2

/** Runs a program without a window of its own. */
export const runHidden: RunCommand = (program, args, limitMs = 0) =>
  new Promise(resolve => {
    const options = { timeout: limitMs, maxBuffer: MOST_OUTPUT, windowsHide: true }
    execFile(placeOf(program), args, options, (error, out, errors) => {
      if (!error) return resolve({ status: 0, out, errors })
      if (typeof error.code === 'number') return resolve({ status: error.code, out, errors })
      resolve({ out, errors, ...(error.killed ? {} : { failure: error.message }) })
    })
  })

function placeOf(program: string): string {
  if (/[\\/]/.test(program)) return program
  return systemProgram(program === 'powershell' ? 'WindowsPowerShell\\v1.0\\powershell' : program, 'win32')
}

/** A script that sees nothing of the person's own PowerShell settings and asks nothing. */
export const powershell = (script: string): [string, string[]] => [
  'powershell',
  ['-NoProfile', '-NonInteractive', '-Command', script],
]
