import { spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { lineCutter } from '../../base/line-cutter.ts'
import type { KelmResult, ReadyInvocation, RingRecord } from './kelm-result.ts'
import { lineTail } from './line-tail.ts'
import { OVER_LIMIT, type StopOptions, streamStops } from './stream-stops.ts'

type Run = StopOptions & { onLine?: ((line: string) => void) | undefined; ring?: RingRecord | undefined }

/** Makes a streamed run as a process of its own. */
export function streamChild(root: string, invocation: ReadyInvocation, run: Run): Promise<KelmResult> {
  if (run.signal?.aborted) return Promise.resolve({ ok: false, out: OVER_LIMIT })
  const ringFile = run.ring && writeRing(run.ring)
  const env = ringFile ? { ...invocation.env, KELM_RING_FILE: ringFile } : invocation.env
  return new Promise<KelmResult>(answer => {
    const tail = lineTail()
    const child = spawn(invocation.bin, invocation.args, {
      cwd: root,
      env,
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'pipe'],
    })
    const stops = streamStops(run, () => child.kill())
    const cutters = [child.stdout, child.stderr].map(stream => {
      const cutter = lineCutter(line => {
        tail.add(line)
        try {
          run.onLine?.(line)
        } catch {}
      })
      stream.on('data', (chunk: Buffer) => {
        stops.heard()
        cutter.push(chunk)
      })
      return cutter
    })
    child.on('error', error => {
      stops.end()
      answer({ ok: false, out: error.message })
    })
    child.on('close', code => {
      for (const cutter of cutters) cutter.end()
      const reason = stops.end()
      if (reason) tail.add(reason)
      if (code !== 0 && invocation.mintError && tail.has(/not authenticated/i)) tail.add(`(${invocation.mintError})`)
      answer({ ok: code === 0 && !reason, out: tail.text() })
    })
  }).finally(() => ringFile && rmSync(ringFile, { force: true }))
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
