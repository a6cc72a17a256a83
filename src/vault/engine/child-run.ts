import { spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { lineCutter } from '../../base/line-cutter.ts'
import { startable } from './find-kelm.ts'
import { BROKEN_OFF, type KelmResult, notRun, type ReadyInvocation, type RingRecord } from './kelm-result.ts'
import { errorLineCutter, lineTail } from './output/output-lines.ts'
import { OVER_LIMIT, type StopOptions, streamStops } from './time-limits.ts'

/** Of each of the two outputs. */
const OUTPUT_MOST = 8 * 1024 ** 2

type ChildRun = StopOptions & {
  /** Keeps all that is printed, byte for byte, in place of the last lines and why the run was stopped. */
  whole?: boolean
  onLine?: ((line: string) => void) | undefined
  ring?: RingRecord | undefined
}

/** Makes a run as a process of its own. */
export function childRun(root: string, invocation: ReadyInvocation, run: ChildRun): Promise<KelmResult> {
  if (run.signal?.aborted) return Promise.resolve({ ok: false, out: OVER_LIMIT })
  const ringFile = run.ring && writeRing(run.ring)
  const env = ringFile ? { ...invocation.env, KELM_RING_FILE: ringFile } : invocation.env
  const made = new Promise<KelmResult>(answer => {
    const child = spawn(...startable(invocation.bin, invocation.args), {
      cwd: root,
      env,
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'pipe'],
    })
    const stops = streamStops(run, () => child.kill())
    child.on('error', error => {
      stops.end()
      answer(notRun(error))
    })
    // Without a process there may be no streams either; the error event tells why.
    if (child.pid === undefined) return
    const output = run.whole ? wholeOutput(() => child.kill()) : lastLines(run.onLine)
    for (const from of ['stdout', 'stderr'] as const)
      child[from].on('data', (chunk: Buffer) => {
        stops.heard()
        output.take(from, chunk)
      })
    child.on('close', (code, signal) => {
      const reason = stops.end()
      output.end()
      // Windows tells no signal: there the engine was ended where it fails without a word.
      const isSilent = code !== 0 && output.text() === ''
      const isBrokenOff = signal !== null || (process.platform === 'win32' && isSilent)
      if (reason && !run.whole) output.add(reason)
      else if (isBrokenOff && !child.killed) output.add(BROKEN_OFF)
      if (code !== 0 && invocation.mintError && output.has(/not authenticated/i))
        output.add(`${run.whole ? '\n' : ''}(${invocation.mintError})`)
      // One that was stopped may still end with status 0.
      answer({ ok: code === 0 && !reason && !child.killed, out: output.text() })
    })
  })
  // Arguments that no process can be given, too many among them, are refused by throwing.
  return made.catch(notRun).finally(() => ringFile && rmSync(ringFile, { force: true }))
}

/** What is kept of a run's output; lines of ours are added behind it. */
type Output = {
  take(from: 'stdout' | 'stderr', chunk: Buffer): void
  end(): void
  add(line: string): void
  has(pattern: RegExp): boolean
  text(): string
}

function wholeOutput(tooMuch: () => void): Output {
  const kept = { stdout: [] as Buffer[], stderr: [] as Buffer[] }
  const size = { stdout: 0, stderr: 0 }
  let added = ''
  const text = () => Buffer.concat(kept.stdout).toString() + Buffer.concat(kept.stderr).toString() + added
  return {
    take(from, chunk) {
      size[from] += chunk.length
      if (size[from] > OUTPUT_MOST) tooMuch()
      else kept[from].push(chunk)
    },
    end() {},
    add: line => void (added += `${line}\n`),
    has: pattern => pattern.test(text()),
    text,
  }
}

function lastLines(onLine: ChildRun['onLine']): Output {
  const tail = lineTail()
  const hear = (line: string) => {
    tail.add(line)
    try {
      onLine?.(line)
    } catch {}
  }
  const cutters = { stdout: lineCutter(hear), stderr: errorLineCutter(hear) }
  return {
    ...tail,
    take: (from, chunk) => cutters[from].push(chunk),
    end() {
      cutters.stdout.end()
      cutters.stderr.end()
    },
  }
}

/** Hands the engine the news it follows; without the file it does without. */
function writeRing(ring: RingRecord): string | undefined {
  const file = join(tmpdir(), `kelm-ring-${process.pid}-${randomBytes(6).toString('hex')}.json`)
  try {
    writeFileSync(file, JSON.stringify(ring), { flag: 'wx', mode: 0o600 })
    return file
  } catch {
    return undefined
  }
}
