import { type ChildProcess, execFile, spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, win32 } from 'node:path'
import type { Readable } from 'node:stream'
import { StringDecoder } from 'node:string_decoder'
import { systemProgram } from '../../base/run-program.ts'
import { isInFolder, realPlace } from '../../install/path-key.ts'
import type { ActionShell } from '../rules/action-types.ts'

/** How long a step's last output is waited for while something that it left running could still write. */
const LAST_OUTPUT_MS = 2000

export type StepRun = {
  /** The exit code. */
  ended: Promise<number>
  /** Ends the step with everything it started. */
  kill(): void
}

type StepOutput = {
  /** Takes the output as it comes, that of each of the two streams with whole characters. */
  piece(stream: 'out' | 'err', text: string): void
  note(line: string): void
}

type StepPlace = { folder: string; env: Record<string, string> }

/** Runs the text of a step in a shell. What it leaves running ends with it, or with this process. */
export function runStep(shell: string, text: string, where: StepPlace, output: StepOutput): StepRun {
  const isWindows = process.platform === 'win32'
  // Of several lines on its command line, cmd runs the first one only.
  const batchFile = isCmd(shell) && text.trim().includes('\n') ? makeBatchFile(text, where) : undefined
  const { args, verbatim } = shellArguments(shell, batchFile ? `"${batchFile}"` : text)
  let child: ReturnType<typeof startIn>
  try {
    child = startIn(shell, args, verbatim, where)
  } catch (error) {
    // Only the system's own refusal, as of a text too long for it, is told in its words: any other quotes the values.
    const { syscall, message } = error as NodeJS.ErrnoException
    output.note(`could not start: ${syscall ? message : 'its text or its environment holds a zero character'}`)
    return { ended: Promise.resolve(127), kill: () => {} }
  }
  const kill = () => {
    killTree(child, isWindows)
    endProgramsIn(where.folder)
  }
  process.on('exit', kill)
  child.on('exit', () => {
    process.off('exit', kill)
    if (batchFile) rmSync(batchFile, { force: true })
  })
  const isRead = pass(child, output)
  const ended = new Promise<number>(resolve => {
    child.on('error', error => {
      output.note(`could not start: ${error.message}`)
      resolve(127)
    })
    child.on('exit', code => {
      // Its last output may still come from a program that the shell did not wait for.
      const late = setTimeout(() => {
        kill()
        child.stdout?.destroy()
        child.stderr?.destroy()
      }, LAST_OUTPUT_MS)
      void isRead.then(() => {
        clearTimeout(late)
        if (!isWindows) kill()
        resolve(code ?? 1)
      })
    })
  })
  return { ended, kill }
}

function startIn(shell: string, args: string[], verbatim: boolean, where: StepPlace) {
  const isWindows = process.platform === 'win32'
  // One that is not there is started by itself, so that the system says what is wrong.
  const isGuarded = !isWindows && isProgram(shell, where.env.PATH)
  return spawn(isGuarded ? '/bin/sh' : shell, isGuarded ? ['-c', GUARDED, 'sh', shell, ...args] : args, {
    cwd: where.folder,
    env: where.env,
    // A process group of its own, by which everything the step starts is found again.
    detached: !isWindows,
    stdio: ['ignore', 'pipe', 'pipe', ...(isGuarded ? (['pipe'] as const) : [])],
    windowsHide: true,
    windowsVerbatimArguments: verbatim,
  })
}

/**
 * Starts a program after a process of the same group that ends the group when this process is gone, however it went: its
 * end of the pipe closes then. Without it a step would go on in the working folder while another machine, or the next
 * runner here, has the run. The program does not know of it, and so never waits for it.
 */
const GUARDED = '({ read -r _; kill -s KILL 0; } <&3 >/dev/null 2>&1 &); exec "$@" 3<&-'

function isProgram(name: string, path = ''): boolean {
  return name.includes('/') ? existsSync(name) : path.split(':').some(folder => existsSync(join(folder, name)))
}

/** Passes the output on; settles when all of it has come. */
async function pass({ stdout, stderr }: ChildProcess, output: StepOutput): Promise<void> {
  const streams = Object.entries({ out: stdout, err: stderr }) as ['out' | 'err', Readable | null][]
  const read = streams.map(([name, stream]) => {
    const decoder = new StringDecoder('utf8')
    stream?.on('data', (bytes: Buffer) => output.piece(name, decoder.write(bytes)))
    stream?.on('end', () => output.piece(name, decoder.end()))
    return stream && new Promise(resolve => stream.on('close', resolve))
  })
  await Promise.all(read)
}

function killTree(child: ChildProcess, isWindows: boolean): void {
  if (child.pid === undefined) return
  if (isWindows) {
    execFile(systemProgram('taskkill'), ['/pid', String(child.pid), '/t', '/f'], { windowsHide: true }, () => {})
    return
  }
  try {
    process.kill(-child.pid, 'SIGKILL')
  } catch {
    // Nothing of the group is left.
  }
}

const ROUNDS = 5

/**
 * Ends what works in a run's folder and has left the process group of its step, as `setsid` does. What has a terminal is
 * a person's, who looks around there. Only Linux tells where a program works.
 */
export function endProgramsIn(folder: string): void {
  if (process.platform !== 'linux') return
  // One may start another while it is ended.
  for (let round = 0; round < ROUNDS; round++) {
    const found = programsIn(realPlace(folder))
    if (found.length === 0) return
    for (const pid of found) {
      try {
        process.kill(pid, 'SIGKILL')
      } catch {}
    }
  }
}

function programsIn(folder: string): number[] {
  const ids = readdirSync('/proc').filter(name => /^\d+$/.test(name) && Number(name) !== process.pid)
  return ids.filter(id => worksIn(id, folder)).map(Number)
}

function worksIn(id: string, folder: string): boolean {
  try {
    if (!isInFolder(readlinkSync(`/proc/${id}/cwd`), folder)) return false
    // Behind the name, which stands in brackets: state, parent, group, session and terminal.
    const [state, , , , terminal] = readFileSync(`/proc/${id}/stat`, 'latin1').split(') ').at(-1)!.split(' ')
    return state !== 'Z' && terminal === '0'
  } catch {
    return false
  }
}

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

function isCmd(shell: string): boolean {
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
function makeBatchFile(text: string, { folder, env }: { folder: string; env: Record<string, string> }): string {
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
