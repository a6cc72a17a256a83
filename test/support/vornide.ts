import { type ChildProcess, fork } from 'node:child_process'
import { once } from 'node:events'
import { basename, join } from 'node:path'
import { afterAll } from 'vitest'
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
