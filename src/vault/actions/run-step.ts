import { type ChildProcess, execFile, spawn } from 'node:child_process'
import { StringDecoder } from 'node:string_decoder'
import { systemProgram } from '../../base/system-program.ts'
import { shellArguments } from './step-shell.ts'

/** How long a step's last output is waited for while something that it left running could still write. */
const LAST_OUTPUT_MS = 2000

export type StepRun = {
  /** The exit code. */
  ended: Promise<number>
  /** Ends the step with everything it started. */
  kill(): void
}

export type StepOutput = {
  /** Takes the output as it comes, that of each of the two streams with whole characters. */
  piece(stream: 'out' | 'err', text: string): void
  note(line: string): void
}

export type StepPlace = { folder: string; env: Record<string, string> }

/** Runs the text of a step in a shell. What it leaves running ends with it, or with this process. */
export function runStep(shell: string, text: string, where: StepPlace, output: StepOutput): StepRun {
  const isWindows = process.platform === 'win32'
  const { args, verbatim } = shellArguments(shell, text)
  const guard = isWindows ? undefined : groupGuard()
  let child: ReturnType<typeof startIn>
  try {
    child = startIn(shell, args, verbatim, where)
  } catch (error) {
    // Only the system's own refusal, as of a text too long for it, is told in its words: any other quotes the values.
    const { syscall, message } = error as NodeJS.ErrnoException
    guard?.end()
    output.note(`could not start: ${syscall ? message : 'its text or its environment holds a zero character'}`)
    return { ended: Promise.resolve(127), kill: () => {} }
  }
  const kill = () => killTree(child, isWindows)
  guard?.watch(child.pid)
  pass(child, output)
  const ended = new Promise<number>(resolve => {
    child.on('error', error => {
      guard?.end()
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
      child.on('close', () => {
        clearTimeout(late)
        if (!isWindows) kill()
        guard?.end()
        resolve(code ?? 1)
      })
    })
  })
  return { ended, kill }
}

function startIn(shell: string, args: string[], verbatim: boolean, where: StepPlace) {
  return spawn(shell, args, {
    cwd: where.folder,
    env: where.env,
    // A process group of its own, by which everything the step starts is found again.
    detached: process.platform !== 'win32',
    stdio: ['ignore', 'pipe', 'pipe'],
    windowsHide: true,
    windowsVerbatimArguments: verbatim,
  })
}

function pass({ stdout, stderr }: ChildProcess, output: StepOutput): void {
  for (const [name, stream] of [
    ['out', stdout],
    ['err', stderr],
  ] as const) {
    const decoder = new StringDecoder('utf8')
    stream?.on('data', (bytes: Buffer) => output.piece(name, decoder.write(bytes)))
    stream?.on('end', () => output.piece(name, decoder.end()))
  }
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

/**
 * A process that ends a step's process group when this one is gone, however it went: its end of the pipe closes then.
 * Without it a step would go on in the working folder while another machine, or the next runner here, has the run. It
 * starts before the step, which is unguarded only until its number is written.
 */
function groupGuard(): { watch(group: number | undefined): void; end(): void } {
  const script = 'read -r group && { read -r _; kill -s KILL -- "-$group"; }'
  const guard = spawn('/bin/sh', ['-c', script], { detached: true, stdio: ['pipe', 'ignore', 'ignore'] })
  guard.on('error', () => {})
  guard.stdin.on('error', () => {})
  return {
    watch: group => void (group !== undefined && guard.stdin.write(`${group}\n`)),
    end: () => void guard.kill('SIGKILL'),
  }
}
