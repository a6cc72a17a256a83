import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { promisify } from 'node:util'
import { powerShell } from '../base/power-shell.ts'
import { isFullPath } from './editor-launch.ts'
import { startProgram } from './start-program.ts'

type Success = { success: true } | { success: false; error: string }
type Command = { program: string; args: string[]; env?: NodeJS.ProcessEnv }

const NOT_FULL: Success = { success: false, error: 'a file is named by its full path' }

let vlc: Promise<string | null> | undefined

/** Where VLC is, or null; looked up once. */
export function vlcPath(): Promise<string | null> {
  vlc ??= findVlc()
  return vlc
}

async function findVlc(): Promise<string | null> {
  if (process.platform === 'linux') {
    const found = await promisify(execFile)('which', ['vlc']).catch(() => undefined)
    return found?.stdout.trim() || null
  }
  const places =
    process.platform === 'darwin'
      ? ['/Applications/VLC.app/Contents/MacOS/VLC']
      : ['C:\\Program Files\\VideoLAN\\VLC\\vlc.exe', 'C:\\Program Files (x86)\\VideoLAN\\VLC\\vlc.exe']
  return places.find(existsSync) ?? null
}

export async function openWithVlc(file: string): Promise<Success> {
  const program = await vlcPath()
  if (!program) return { success: false, error: 'VLC is not installed' }
  return isFullPath(file) ? succeeded(startProgram(program, [file])) : NOT_FULL
}

/** Puts a file on the clipboard, for a file manager to paste. */
export async function copyFileToClipboard(file: string): Promise<Success> {
  if (!isFullPath(file)) return NOT_FULL
  const command = copyCommand(file)
  if (!command) {
    return { success: false, error: 'Copying a file to the clipboard is not available on Linux. Use Copy path.' }
  }
  const { program, args, env } = command
  return succeeded(promisify(execFile)(program, args, { env: { ...process.env, ...env }, windowsHide: true }))
}

/** The path never stands in the text of a command. */
export function copyCommand(file: string, platform = process.platform): Command | undefined {
  if (platform === 'win32') {
    const command = powerShell('Set-Clipboard -LiteralPath $env:VELLORAN_COPY_PATH')
    return { ...command, env: { VELLORAN_COPY_PATH: file } }
  }
  if (platform !== 'darwin') return undefined
  const script = ['on run argv', 'set the clipboard to (POSIX file (item 1 of argv))', 'end run']
  return { program: 'osascript', args: [...script.flatMap(line => ['-e', line]), file] }
}

function succeeded(done: Promise<unknown>): Promise<Success> {
  return done.then(
    () => ({ success: true }),
    (error: Error) => ({ success: false, error: error.message }),
  )
}

export function resetForTests(): void {
  vlc = undefined
}
