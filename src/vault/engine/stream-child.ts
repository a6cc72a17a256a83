/*
 * Runs the engine as a child process and settles with its outcome once its output has ended. Both
 * output streams are cut into lines that go to one shared tail and to the caller's listener, while
 * the stop watch can kill the child for its time limit, silence or an abort. A failed start also
 * becomes a KelmResult instead of a rejection.
 */
import { spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Readable } from 'node:stream'
import { type LineCutter, lineCutter } from '../../base/line-cutter.ts'
import { errorLineCutter } from './error-lines.ts'
import { startable } from './find-kelm.ts'
import { BROKEN_OFF, type KelmResult, notRun, type ReadyInvocation, type RingRecord } from './kelm-result.ts'
import { lineTail } from './line-tail.ts'
import { OVER_LIMIT, type StopOptions, streamStops } from './stream-stops.ts'

type Run = StopOptions & { onLine?: ((line: string) => void) | undefined; ring?: RingRecord | undefined }

/** Makes a streamed run as a process of its own. */
export function streamChild(root: string, invocation: ReadyInvocation, run: Run): Promise<KelmResult> {
  // An abort listener added later would not fire for a signal already aborted, so this is asked
  // first.
  if (run.signal?.aborted) return Promise.resolve({ ok: false, out: OVER_LIMIT })
  const ringFile = run.ring && writeRing(run.ring)
  const env = ringFile ? { ...invocation.env, KELM_RING_FILE: ringFile } : invocation.env
  const made = new Promise<KelmResult>(answer => {
    const tail = lineTail()
    const child = spawn(...startable(invocation.bin, invocation.args), {
      cwd: root,
      env,
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'pipe'],
    })
    const stops = streamStops(run, () => child.kill())
    // Ends the timers; if close follows, its answer changes nothing, since a promise settles once.
    child.on('error', error => {
      stops.end()
      answer(notRun(error))
    })
    // Without a process there may be no streams either; the error event tells why.
    if (child.pid === undefined) return
    const hear = (line: string): void => {
      tail.add(line)
      // A listener that throws must not break the reading of the output.
      try {
        run.onLine?.(line)
      } catch {}
    }
    const [output, errors] = [lineCutter(hear), errorLineCutter(hear)]
    const listen = (stream: Readable, cutter: LineCutter): void => {
      stream.on('data', (chunk: Buffer) => {
        stops.heard()
        cutter.push(chunk)
      })
    }
    listen(child.stdout, output)
    listen(child.stderr, errors)
    // Unlike exit, close waits for both streams. The cutters end before the reason is added, so
    // the reason stays the last line.
    child.on('close', (code, signal) => {
      output.end()
      errors.end()
      const reason = stops.end()
      if (reason || signal) tail.add(reason ?? BROKEN_OFF)
      if (code !== 0 && invocation.mintError && tail.has(/not authenticated/i)) tail.add(`(${invocation.mintError})`)
      // A run stopped from outside fails even if the child ended with code 0.
      answer({ ok: code === 0 && !reason, out: tail.text() })
    })
  })
  // A throw from spawn lands here too, and the ring file goes either way.
  return made.catch(notRun).finally(() => ringFile && rmSync(ringFile, { force: true }))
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
