import { messageOf } from '../base/message-of.ts'
import type { Bounds } from '../desktop/desktop.ts'
import { DEVICE_LOST, isFailure } from './hresult.ts'
import { type CaptureEncoding, cropBgra8, encodeBgra8, encodeBgra8ToBlurPlaceholder } from './picture-quality.ts'
import { type CaptureOutput, captureOnce, type RawCapture, say } from './screen-duplication.ts'

type CaptureOptions = CaptureOutput & {
  encode: CaptureEncoding
  /** The part of the screen that is wanted, in its own pixels. */
  region?: Bounds
  onBlurReady?(blurDataUrl: string): void
}
type EncodedCapture = { dataUrl: string; blurDataUrl: string; width: number; height: number; hdr: boolean }

/** Captures the screen through Windows' graphics interfaces, ready for a page; null when that did not work. */
export async function captureScreen(options: CaptureOptions): Promise<EncodedCapture | null> {
  try {
    return await captureScreenInternal(options)
  } catch (error) {
    if (!isRetriableDxgiError(error)) return failed('capture failed', error)
    say(`transient GPU error, retrying once (${messageOf(error)})`)
  }
  return captureScreenInternal(options).catch(error => failed('retry failed', error))
}

/** The same as pixels. */
export function captureScreenRaw(output?: CaptureOutput): RawCapture | null {
  try {
    return captureOnceWithRetry(output)
  } catch (error) {
    return failed('raw capture failed', error)
  }
}

async function captureScreenInternal({
  encode,
  region,
  onBlurReady,
  ...output
}: CaptureOptions): Promise<EncodedCapture> {
  const start = performance.now()
  const screen = captureOnceWithRetry(output)
  const raw = region ? cropBgra8(screen, region) : screen
  if (raw.width === 0) throw new Error('captureScreen: region has zero area after clamping')
  const captured = performance.now()
  const blurDataUrl = encodeBgra8ToBlurPlaceholder(raw)
  try {
    onBlurReady?.(blurDataUrl)
  } catch {}
  const blurred = performance.now()
  const dataUrl = await encodeBgra8(raw, encode)
  const ms = (from: number, to = performance.now()) => `${Math.round(to - from)}ms`
  const encoding = `blurEnc=${ms(captured, blurred)} fullEnc=${ms(blurred)}`
  say(`timings: capture=${ms(start, captured)} ${encoding} total=${ms(start)}`)
  return { dataUrl, blurDataUrl, width: raw.width, height: raw.height, hdr: screen.hdr }
}

function captureOnceWithRetry(output?: CaptureOutput): RawCapture {
  try {
    return captureOnce(output)
  } catch (error) {
    if (!isRetriableDxgiError(error)) throw error
    say(`transient GPU error, retrying once (${messageOf(error)})`)
    return captureOnce(output)
  }
}

/** Another device may do what a lost one could not. */
function isRetriableDxgiError(error: unknown): boolean {
  return isFailure(error, ...DEVICE_LOST)
}

function failed(what: string, error: unknown): null {
  say(`${what}: ${messageOf(error)}`)
  return null
}
