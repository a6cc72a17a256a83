import { systemProgram } from './system-program.ts'

/** A command for PowerShell as a program with its arguments. What comes from outside goes in by the environment. */
export function powerShell(command: string): { program: string; args: string[] } {
  return {
    program: systemProgram('WindowsPowerShell\\v1.0\\powershell', 'win32'),
    args: ['-NoProfile', '-NonInteractive', '-WindowStyle', 'Hidden', '-Command', command],
  }
}
