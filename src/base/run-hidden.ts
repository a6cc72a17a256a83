import { execFile } from 'node:child_process'

export type Ended = {
  /** Absent when the program did not start or was stopped at its time limit. */
  status?: number
  out: string
  errors: string
  /** Why it did not start. */
  failure?: string
}
export type RunCommand = (command: { program: string; args: string[] }, limitMs?: number) => Promise<Ended>

const MOST_OUTPUT = 5 * 1024 ** 2

/** Runs a program without a window of its own. */
export const runHidden: RunCommand = ({ program, args }, limitMs = 0) =>
  new Promise(resolve => {
    const options = { timeout: limitMs, maxBuffer: MOST_OUTPUT, windowsHide: true }
    execFile(program, args, options, (error, out, errors) => {
      if (!error) return resolve({ status: 0, out, errors })
      if (typeof error.code === 'number') return resolve({ status: error.code, out, errors })
      resolve({ out, errors, ...(error.killed ? {} : { failure: error.message }) })
    })
  })
