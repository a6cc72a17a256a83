import { execFile } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { existsSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, win32 } from 'node:path'
import { systemProgram } from '../../base/run-program.ts'
import type { ActionShell } from '../rules/action-types.ts'

type Environment = Record<string, string | undefined>

/** The program that runs a step's text; nothing when this machine has none. */
export function shellOf(
  shell: ActionShell | undefined,
  env: Environment = process.env,
  platform = process.platform,
): string | null {
  const isWindows = platform === 'win32'
  if (shell === 'cmd' || (shell === undefined && isWindows)) return env.ComSpec || systemProgram('cmd', 'win32')
  if (isWindows && (shell === 'bash' || shell === 'sh')) return gitShell(`${shell}.exe`, env)
  if (isWindows && shell !== undefined) return onPath(`${shell}.exe`, env)
  return shell === undefined || shell === 'sh' ? '/bin/sh' : shell
}

/** By a bare name Windows would rather start a program that lies among the project's files. */
function onPath(program: string, env: Environment): string | null {
  const folders = (env.Path ?? env.PATH ?? '').split(win32.delimiter).filter(win32.isAbsolute)
  return folders.map(folder => win32.join(folder, program)).find(file => existsSync(file)) ?? null
}

/** Windows has these shells only with Git: the `bash` on its path may be one that can't see the drives. */
function gitShell(program: string, env: Environment): string | null {
  const folders = [env.ProgramW6432, env.ProgramFiles, env.LOCALAPPDATA && win32.join(env.LOCALAPPDATA, 'Programs')]
  const found = folders.filter(Boolean).map(folder => win32.join(folder!, 'Git', 'bin', program))
  return found.find(file => existsSync(file)) ?? null
}

export function isCmd(shell: string): boolean {
  return /(?:^|[\\/])cmd(?:\.exe)?$/i.test(shell)
}

/** The arguments with which a shell runs a text. */
export function shellArguments(shell: string, text: string): { args: string[]; verbatim: boolean } {
  // cmd takes off the outer quotes and reads the rest as it stands.
  if (isCmd(shell)) return { args: ['/d', '/s', '/c', `"${text}"`], verbatim: true }
  return { args: ['-c', text], verbatim: false }
}

/** Whether a program is on this machine's path. Its name comes with other people's saves and is never part of a command. */
export function hasTool(name: string): Promise<boolean> {
  const [program, args] =
    process.platform === 'win32'
      ? [systemProgram('where'), [name]]
      : ['/bin/sh', ['-c', 'command -v "$1" >/dev/null 2>&1', 'sh', name]]
  return new Promise(resolve => {
    execFile(program as string, args as string[], { windowsHide: true }, error => resolve(error === null))
  })
}

/** The text of a step as a file that cmd runs. */
export function makeBatchFile(text: string, { folder, env }: { folder: string; env: Record<string, string> }): string {
  const file = join(tmpdir(), `vello-run-step-${randomBytes(6).toString('hex')}.cmd`)
  const folders = [folder, ...(env.Path ?? env.PATH ?? '').split(';')]
  writeFileSync(
    file,
    batchText(text, program => isBatchFile(program, folders)),
    { flag: 'wx', mode: 0o600 },
  )
  return file
}

/**
 * The lines as they do in a file what they do in a terminal. There a batch file, as npm is, comes back when it is done; in
 * a file only after "call", and the lines below it would never run.
 */
export function batchText(text: string, isBatch: (program: string) => boolean): string {
  const called = text.replace(COMMAND, (all, before = '', program = '') =>
    program && isBatch(program.replaceAll('"', '')) ? `${before}call ${program}` : all,
  )
  // Otherwise cmd takes the file for one in the system's older encoding.
  const utf8 = '@echo off & %SystemRoot%\\System32\\chcp.com 65001 >nul'
  return [utf8, ...called.split(/\r?\n/), ''].join('\r\n')
}

/** A program's name at the beginning of a line, or after what joins commands; else text in quotes, which is passed over. */
const COMMAND = /((?:(?<!\^\r?\n)^|[&|(]|\b(?:do|else)\b)[ \t]*@?)("[^"\n]+"|[^\s"&|()<>^]+)|"[^"\n]*"/gim

function isBatchFile(program: string, folders: string[]): boolean {
  const endings = /\.\w+$/.test(program) ? [''] : ['.com', '.exe', '.bat', '.cmd']
  const files = folders.flatMap(folder => endings.map(ending => win32.resolve(folder, program + ending)))
  return /\.(?:bat|cmd)$/i.test(files.find(file => existsSync(file)) ?? '')
}
