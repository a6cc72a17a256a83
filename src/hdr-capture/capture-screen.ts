import type { Bounds } from '../desktop/desktop.ts'
import { captureOnce, type RawCapture } from './capture.ts'
import { type CaptureEncoding, cropBgra8, encodeBgra8, encodeBgra8ToBlurPlaceholder } from './encoder.ts'
import { DEVICE_LOST, isFailure } from './hresult.ts'

export type CaptureOptions = {
  outputIndex?: number
  /** In the screen's own pixels. */
  region?: Bounds
  encode: CaptureEncoding
  onBlurReady?(blurDataUrl: string): void
}
export type EncodedCapture = { dataUrl: string; blurDataUrl: string; width: number; height: number; hdr: boolean }

/** Captures a screen through Windows' graphics interfaces, ready for a page; null when that did not work. */
export async function captureScreen(options: CaptureOptions): Promise<EncodedCapture | null> {
  try {
    return await captureScreenInternal(options)
  } catch (error) {
    if (!isRetriableDxgiError(error)) return failed('capture failed', error)
    say(`transient GPU error, retrying once (${formatError(error)})`)
  }
  return captureScreenInternal(options).catch(error => failed('retry failed', error))
}

/** The same as pixels. */
export function captureScreenRaw(options: { outputIndex?: number } = {}): RawCapture | null {
  try {
    return captureOnceWithRetry(options)
  } catch (error) {
    return failed('raw capture failed', error)
  }
}

async function captureScreenInternal({ outputIndex, region, encode, onBlurReady }: CaptureOptions) {
  const start = performance.now()
  const raw = captureOnceWithRetry({ outputIndex })
  const captured = performance.now()
  const picture = region ? cropBgra8(raw, region) : raw
  const { width, height } = picture
  if (width === 0) throw new Error('captureScreen: region has zero area after clamping')
  const blurDataUrl = encodeBgra8ToBlurPlaceholder(picture)
  try {
    onBlurReady?.(blurDataUrl)
  } catch {}
  const blurred = performance.now()
  const dataUrl = await encodeBgra8(picture, encode)
  const ms = (from: number, to = performance.now()) => `${Math.round(to - from)}ms`
  const encoding = `blurEnc=${ms(captured, blurred)} fullEnc=${ms(blurred)}`
  say(`timings: capture=${ms(start, captured)} ${encoding} total=${ms(start)}`)
  return { dataUrl, blurDataUrl, width, height, hdr: raw.hdr }
}

function captureOnceWithRetry(options: { outputIndex?: number }): RawCapture {
  try {
    return captureOnce(options)
  } catch (error) {
    if (!isRetriableDxgiError(error)) throw error
    say(`transient GPU error, retrying once (${formatError(error)})`)
    return captureOnce(options)
  }
}

/** Another device may do what a lost one could not. */
function isRetriableDxgiError(error: unknown): boolean {
  return isFailure(error, ...DEVICE_LOST)
}

function failed(what: string, error: unknown): null {
  say(`${what}: ${formatError(error)}`)
  return null
}

function formatError(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}

function say(line: string): void {
  process.stderr.write(`[HDR Capture] ${line}\n`)
}
