import { execFile } from 'node:child_process'
import { win32 } from 'node:path'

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

/** A program of the operating system. By its bare name Windows would rather start one that lies in the current folder. */
export function systemProgram(name: string, platform: NodeJS.Platform = process.platform): string {
  if (platform !== 'win32') return name
  return win32.join(windowsFolder(), 'System32', `${name}.exe`)
}

export function windowsFolder(): string {
  return process.env.SystemRoot || 'C:\\Windows'
}

/** A text that PowerShell takes as it stands. It ends single quotes at any of the curved ones, too. */
export function powerShellText(text: string): string {
  return `'${text.replace(/['\u2018-\u201b]/g, '$&$&')}'`
}

/** A command for PowerShell as a program with its arguments. What comes from outside goes in by the environment. */
export function powerShell(command: string): { program: string; args: string[] } {
  // It would answer in the console's old letters, where a drive named "Données" comes out wrong.
  const script = `[Console]::OutputEncoding = [Text.Encoding]::UTF8; ${command}`
  return {
    program: systemProgram('WindowsPowerShell\\v1.0\\powershell', 'win32'),
    args: ['-NoProfile', '-NonInteractive', '-WindowStyle', 'Hidden', '-Command', script],
  }
}
