import { systemProgram } from './system-program.ts'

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
