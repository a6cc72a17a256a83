import { type ChildProcess, execFileSync, spawn } from 'node:child_process'
import { closeSync, openSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll } from 'vitest'
import { processAlive } from '../../src/base/process-alive.ts'
import { sleepSync } from '../../src/base/sleep-sync.ts'
import { HOUSE } from './person.ts'
import { tempFolder } from './temp-folder.ts'

const PROGRAM = join(HOUSE, 'bin', 'kelm')
const DONE = /\{"tagName":"kelmStdioDone","data":\{"status":(\d+)\}\}\n$/

/** An engine that stays: to start one for each run would take longer than all that they do. */
type Engine = { child: ChildProcess; env: string; out: string; errors: string; read: { out: number; errors: number } }

let engine: Engine | undefined
afterAll(stop)

/** Runs the engine while the test waits, and answers what it printed; throws when it fails. */
export function kelmSync(cwd: string, argv: string[], env: NodeJS.ProcessEnv): string {
  // There, nothing reaches a pipe while this process waits.
  if (process.platform === 'win32')
    return execFileSync(process.execPath, [PROGRAM, ...argv], { cwd, env, encoding: 'utf8', stdio: 'pipe' })
  const wanted = JSON.stringify(env)
  if (engine?.env !== wanted) stop()
  engine ??= start(env, wanted)
  const { child, read } = engine
  child.stdin!.write(`${JSON.stringify({ argv, cwd })}\n`)
  for (;;) {
    // Looked at first: what it wrote before its end is there then.
    const isAlive = processAlive(child.pid!)
    const out = readFileSync(engine.out)
    const said = out.subarray(read.out).toString()
    const status = DONE.exec(said)?.[1]
    if (status !== undefined) {
      const errors = readFileSync(engine.errors)
      const complaint = errors.subarray(read.errors).toString()
      Object.assign(read, { out: out.length, errors: errors.length })
      if (status !== '0') throw new Error(`kelm ${argv.join(' ')} failed: ${complaint}`)
      return said.replace(DONE, '').replace(/^.*"kelmStdioReady".*\n/, '')
    }
    if (!isAlive) throw new Error(`the engine ended during ${argv.join(' ')}`)
    sleepSync(1)
  }
}

function start(env: NodeJS.ProcessEnv, text: string): Engine {
  const folder = tempFolder('engine')
  const [out, errors] = [join(folder, 'out'), join(folder, 'errors')]
  const files = [openSync(out, 'a'), openSync(errors, 'a')] as const
  const child = spawn(process.execPath, [PROGRAM, '-P', 'service', 'run', '--stdio'], {
    env,
    stdio: ['pipe', ...files],
  })
  child.unref()
  files.forEach(closeSync)
  return { child, env: text, out, errors, read: { out: 0, errors: 0 } }
}

function stop(): void {
  engine?.child.kill()
  engine = undefined
}
