import { execFile } from 'node:child_process'
import { existsSync, statSync } from 'node:fs'
import { basename, posix, win32 } from 'node:path'
import { promisify } from 'node:util'
import { sha256OfLarge } from '../base/file-sha256.ts'
import { isPlainFolder, statAt } from '../base/files-and-folders.ts'
import { plainLine } from '../base/plain-text.ts'
import { realOf } from '../base/real-of.ts'
import { type Refused, refused } from '../base/refused.ts'
import { powerShell } from '../base/run-program.ts'
import type { Deed } from '../channels/table.ts'
import type { Shell } from '../desktop/desktop.ts'
import { runsOnOpen } from '../guards/runs-on-open.ts'
import { pathKey } from '../install/path-key.ts'
import { placeToOpen } from '../vault/history/files-at-saves/opened-old-files.ts'
import { startProgram } from './start-program.ts'

const NOT_FULL: Success = { success: false, error: 'a file is named by its full path' }
const mayRun = new Set<string>()
let vlc: Promise<string | null> | undefined

/** Opens a file with the program for its kind. A yes to a program counts for its bytes, in the life of this process. */
export async function openFile(
  path: string,
  shell: Pick<Shell, 'openPath'>,
): Promise<Deed<Promise<Refused | undefined>>> {
  // Anything else is an address to the system, by which programs start.
  if (!isFullPath(path)) return { question: undefined, act: async () => undefined }
  const open = async () => openPath(shell, await placeToOpen(path))
  const real = realOf(path)
  const state = stateAt(path)
  const there = statAt(real)
  const isFile = there?.isFile() === true
  const isProgram = runsOnOpen(path, real, process.platform, isFile && (there.mode & 0o100) !== 0)
  if (!isProgram || mayRun.has(state)) return { question: undefined, act: open }
  // What can't be read as one file, as the folder that a program of macOS is, is asked about each time.
  const read = isFile && (await sha256OfLarge(real).catch(() => undefined))
  const bytes = read && `${pathKey(real)} ${read}`
  const detail = `${plainLine(real)}\n\nIt is a program or a script, and it runs with your rights.`
  const question = { text: `Run ${plainLine(basename(path))}?`, detail, yes: 'Run it' }
  return {
    question: bytes && mayRun.has(bytes) ? undefined : question,
    async act() {
      if (stateAt(path) !== state) return notOpened(path, 'it changed while you were asked')
      if (bytes) for (const one of [bytes, state]) mayRun.add(one)
      return open()
    },
  }
}

/** Whoever writes a file, or puts another one in its place, can't give it the same again. A large one is read only once so. */
function stateAt(path: string): string {
  const real = realOf(path)
  const { ino, size, ctimeNs } = statSync(real, { bigint: true, throwIfNoEntry: false }) ?? {}
  return [pathKey(real), ino, size, ctimeNs].join(' ')
}

/** Has the system open a path; answers why it can't. */
async function openPath(shell: Pick<Shell, 'openPath'>, path: string): Promise<Refused | undefined> {
  return shell.openPath(path).then(
    () => undefined,
    (error: Error) => notOpened(path, error.message),
  )
}

function notOpened(path: string, why: string): Refused {
  console.warn(`[open] ${path}: ${why}`)
  return refused(`${basename(path)} was not opened: ${why}`)
}

/** Opens a folder in the file manager, and shows any other path selected in its folder. */
export async function showInFileManager(shell: Shell, path: string): Promise<void> {
  if (!isFullPath(path)) return
  if (isPlainFolder(path)) await openPath(shell, path)
  else shell.showInFolder(path)
}

export async function openWithVlc(file: string): Promise<Success> {
  const program = await vlcPath()
  if (!program) return { success: false, error: 'VLC is not installed' }
  return isFullPath(file) ? succeeded(startProgram(program, [file])) : NOT_FULL
}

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

type Command = { program: string; args: string[]; env?: NodeJS.ProcessEnv }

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

type Success = { success: true } | { success: false; error: string }

function succeeded(done: Promise<unknown>): Promise<Success> {
  return done.then(
    () => ({ success: true }),
    (error: Error) => ({ success: false, error: error.message }),
  )
}

/** A path that no program takes for one of its switches. */
export function isFullPath(file: string, platform: NodeJS.Platform = process.platform): boolean {
  return (platform === 'win32' ? win32 : posix).isAbsolute(file)
}

export function resetForTests(): void {
  mayRun.clear()
  vlc = undefined
}
