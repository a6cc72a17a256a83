import { type ChildProcess, fork } from 'node:child_process'
import { once } from 'node:events'
import { basename, join } from 'node:path'
import { afterAll } from 'vitest'
import type { RunCommand } from '../../src/base/run-program.ts'
import { HOUSE } from './person.ts'
import { tempFolder } from './temp-folder.ts'

const PROGRAM = join(HOUSE, 'bin', 'vornide')

/** A search service for this test file. Needs `node tasks/run.mjs build vornide`. */
export type TestVornide = {
  pipe: string
  /** Every line that came in, with the number of its connection. */
  lines: { connection: number; line: string }[]
  /** The same as records, of one verb. */
  asked(cmd: string): Record<string, unknown>[]
  /** Forces what the service does, see `Switches` in `stand-ins/vornide/vornide.ts`; replaces all that was forced before. */
  force(switches: Record<string, unknown>): Promise<void>
  start(): Promise<void>
  kill(): Promise<void>
  readonly isRunning: boolean
}

export function vornideOf(folder: string): TestVornide {
  const own = tempFolder('vornide')
  const pipe = process.platform === 'win32' ? `\\\\.\\pipe\\${basename(own)}` : join(own, 'pipe')
  const lines: TestVornide['lines'] = []
  let running: ChildProcess | undefined
  let onForced = () => {}

  const kill = async () => {
    const child = running
    running = undefined
    if (!child || child.exitCode !== null || child.signalCode !== null) return
    const ended = once(child, 'exit')
    child.kill('SIGKILL')
    await ended
  }
  afterAll(kill)
  return {
    pipe,
    lines,
    asked: cmd => lines.map(({ line }) => JSON.parse(line)).filter(said => said.cmd === cmd),
    async force(switches) {
      if (!running) return
      const forced = new Promise<void>(resolve => {
        onForced = resolve
      })
      running.send(switches)
      await forced
    },
    async start() {
      const child = fork(PROGRAM, [folder, '--pipe', pipe, '--data', join(own, 'data')], { stdio: 'inherit' })
      running = child
      await new Promise<void>((resolve, reject) => {
        child.once('exit', code => reject(new Error(`the search service ended with ${code}`)))
        child.on('message', said => {
          if (said === 'listening') resolve()
          else if (said === 'forced') onForced()
          else lines.push(said as (typeof lines)[number])
        })
      })
    },
    kill,
    get isRunning() {
      return running !== undefined
    },
  }
}

/** What a Windows would answer to the commands of the search client, with the stand-in as its service. */
export type PretendedWindows = {
  /** The program that the service runs; absent when there is no service. */
  registered?: string
  /** Whether the person says yes when asked for administrator rights. */
  allows: boolean
  /** The scripts that ran with those rights. */
  elevated: string[]
  run: RunCommand
}

export function pretendedWindows(vornide: TestVornide, registered?: string): PretendedWindows {
  const windows: PretendedWindows = { registered, allows: true, elevated: [], run }
  const ended = (status: number, out = '') => ({ status, out, errors: '' })
  return windows

  async function run({ program, args }: { program: string; args: string[] }) {
    const name = program.split('\\').at(-1)!
    if (name === 'sc.exe') return service(args[0]!)
    if (name === 'tasklist.exe') return ended(0, vornide.isRunning ? '"VelloranFiles.exe","7"' : 'INFO: No tasks')
    if (name === 'powershell.exe') return powerShell(args.at(-1)!)
    return ended(1)
  }

  async function service(verb: string) {
    if (!windows.registered) return ended(1060, 'FAILED 1060')
    if (verb === 'start' && !vornide.isRunning) await vornide.start()
    if (verb === 'stop') await vornide.kill()
    const state = vornide.isRunning ? '4  RUNNING' : '1  STOPPED'
    const line = `"${windows.registered}" C --pipe --service --cache "C:\\ProgramData\\VelloranFiles\\vornide.cache"`
    return ended(0, verb === 'qc' ? `        BINARY_PATH_NAME   : ${line}\r\n` : `        STATE   : ${state}\r\n`)
  }

  async function powerShell(script: string) {
    const encoded = /'-EncodedCommand','([^']+)'/.exec(script)?.[1]
    if (!encoded) return ended(0)
    if (!windows.allows) return ended(1)
    const inner = Buffer.from(encoded, 'base64').toString('utf16le')
    windows.elevated.push(inner)
    const program = /binPath= '\\"([^"]+)\\"/.exec(inner)?.[1]
    if (program) windows.registered = program
    await vornide.kill()
    await vornide.start()
    return ended(0)
  }
}
