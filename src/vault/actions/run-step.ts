import { type ChildProcess, execFile, spawn } from 'node:child_process'
import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Readable } from 'node:stream'
import { StringDecoder } from 'node:string_decoder'
import { systemProgram } from '../../base/run-program.ts'
import { endProgramsIn } from './end-programs-in-folder.ts'
import { isCmd, makeBatchFile, shellArguments } from './step-shell.ts'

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
