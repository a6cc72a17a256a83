import { type ChildProcess, spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { dirname, join } from 'node:path'
import { StringDecoder } from 'node:string_decoder'
import type { CallResult, ServiceCall } from '../src/vault/service/service-host.ts'

/** The program that has the tool loaded and waits for one command. */
const PROGRAM = join(import.meta.dirname, 'waiting-command.js')
/** It has time to compile everything before its command comes, whose code learns from its first run on. */
const COMPILED = ['--no-lazy', '--no-flush-bytecode', '--no-lazy-feedback-allocation']
/** For this long after a call others are expected, and as many processes wait for them. */
const BUSY_MS = 20_000
const BUSY_READY = 3
/** After this long without any call nobody waits, as each process costs memory. */
const IDLE_MS = 300_000
const AFTER_MS = 20
/** A longer output is better written by the caller's own process. */
const OUTPUT_MOST = 32 * 1024 * 1024
/** An interrupted command ends in order, and at once; one that hangs would do so for ever, with nobody to see it. */
const END_MS = 30_000

type CallRunner = {
  run(call: ServiceCall, gone: AbortSignal): Promise<CallResult>
  /** Has a process wait for a call from now on. */
  ready(): void
  close(): void
}

/**
 * Runs the commands of other processes. Each gets a process of its own, which has loaded the tool before the call came
 * and ends with it: no caller's folder, token or settings can reach another's work.
 */
export function callRunner(env: NodeJS.ProcessEnv): CallRunner {
  const waiting: ChildProcess[] = []
  /** Those that have loaded everything. */
  const loaded = new WeakSet<ChildProcess>()
  let lessLater: NodeJS.Timeout | undefined

  function start(): ChildProcess {
    const child = spawn(process.execPath, [...COMPILED, PROGRAM], {
      cwd: dirname(PROGRAM),
      env,
      stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
      windowsHide: true,
    })
    const forget = () => {
      const at = waiting.indexOf(child)
      if (at >= 0) waiting.splice(at, 1)
    }
    child.on('error', forget)
    child.once('exit', forget)
    child.once('message', () => loaded.add(child))
    return child
  }

  function keep(count: number): void {
    while (waiting.length > count) waiting.pop()!.disconnect()
    while (waiting.length < count) waiting.push(start())
  }

  function expectMore(): void {
    clearTimeout(lessLater)
    keep(BUSY_READY)
    lessLater = setTimeout(() => {
      keep(1)
      lessLater = setTimeout(() => keep(0), IDLE_MS).unref()
    }, BUSY_MS).unref()
  }

  return {
    async run(call, gone) {
      const at = waiting.findIndex(child => loaded.has(child))
      const [child] = at < 0 ? [] : waiting.splice(at, 1)
      if (!child) {
        expectMore()
        // The caller is sooner done by itself than a process is ready here.
        throw new Error('no process waits for a command')
      }
      const end = randomBytes(16).toString('hex')
      const done = resultOf(child, end, gone)
      child.send({ argv: call.argv, cwd: call.cwd, env: call.env, end })
      try {
        return await done
      } finally {
        // Once the caller has its answer: starting processes takes a while.
        setTimeout(expectMore, AFTER_MS).unref()
      }
    },
    ready() {
      keep(1)
      lessLater = setTimeout(() => keep(0), IDLE_MS).unref()
    },
    close() {
      clearTimeout(lessLater)
      keep(0)
    },
  }
}

function resultOf(child: ChildProcess, end: string, gone: AbortSignal): Promise<CallResult> {
  const stdout = markedOutput(end)
  const stderr = markedOutput(end)
  const interrupt = () => {
    child.kill('SIGINT')
    const hangs = setTimeout(() => child.kill('SIGKILL'), END_MS).unref()
    child.once('exit', () => clearTimeout(hangs))
  }
  gone.addEventListener('abort', interrupt, { once: true })
  return new Promise<CallResult>((resolve, reject) => {
    const hear = (output: MarkedOutput) => (chunk: Buffer) => {
      output.add(chunk)
      if (stdout.length + stderr.length > OUTPUT_MOST) {
        reject(new Error('its output is too long'))
        interrupt()
      }
      const code = stdout.code() ?? null
      if (code !== null && stderr.code() !== undefined) resolve({ code, stdout: stdout.said(), stderr: stderr.said() })
    }
    child.stdout!.on('data', hear(stdout))
    child.stderr!.on('data', hear(stderr))
    child.once('error', reject)
    child.once('close', (code, signal) => {
      if (code === null) reject(new Error(`it was ended (${signal})`))
      else resolve({ code, stdout: stdout.said(), stderr: stderr.said() })
    })
  }).finally(() => gone.removeEventListener('abort', interrupt))
}

/** One output of a command, which ends with a mark and the exit code: its process takes a while to be gone. */
type MarkedOutput = { readonly length: number; add(chunk: Buffer): void; code(): number | undefined; said(): string }

function markedOutput(end: string): MarkedOutput {
  const decoder = new StringDecoder('utf8')
  const mark = new RegExp(`${end}(\\d+)\n$`)
  let text = ''
  const markAt = () => mark.exec(text.slice(-end.length - 8))
  return {
    get length() {
      return text.length
    },
    add: chunk => void (text += decoder.write(chunk)),
    code() {
      const found = markAt()
      return found ? Number(found[1]) : undefined
    },
    said() {
      const found = markAt()
      return found ? text.slice(0, -found[0].length) : text
    },
  }
}
