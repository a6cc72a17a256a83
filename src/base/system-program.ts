import { win32 } from 'node:path'

/** A program of the operating system. By its bare name Windows would rather start one that lies in the current folder. */
export function systemProgram(name: string, platform: NodeJS.Platform = process.platform): string {
  if (platform !== 'win32') return name
  return win32.join(windowsFolder(), 'System32', `${name}.exe`)
}

export function windowsFolder(): string {
  return process.env.SystemRoot || 'C:\\Windows'
}
