import { appendFileSync } from 'node:fs'
import { join } from 'node:path'
import { pictureAddress } from '../base/data-address.ts'
import { messageOf } from '../base/texts.ts'
import type { ColorsPreview } from '../channels/capture.ts'
import type { Bounds, Screen } from '../desktop/desktop.ts'
import type { Picture } from '../desktop/picture.ts'
import { getBaseDataDir } from '../install/base-data-folder.ts'
import { DEVICE_LOST, isFailure } from './com.ts'
import {
  type CaptureEncoding,
  captureEncodeFor,
  cropBgra8,
  encodeBgra8,
  encodeBgra8ToBlurPlaceholder,
  encodeCapture,
} from './picture-quality.ts'
import { type CaptureOutput, captureOnce, isHdrCaptureAvailable, type RawCapture, say } from './screen-duplication.ts'

const PLACEHOLDER_WIDTH = 256
const PLACEHOLDER_QUALITY = 35

export type CaptureNeeds = {
  screen: Screen
  /** The quality that the person chose. */
  preset(): string
}
/** Hears once of a tiny picture before the whole one is there. */
export type BlurReady = (blur: string) => void
export type Capture = (onBlurReady: BlurReady) => Promise<ColorsPreview | null>

/** Captures the primary display; null when there is nothing to see. */
export async function captureFullScreen(needs: CaptureNeeds, tellBlur: BlurReady): Promise<ColorsPreview | null> {
  const encode = captureEncodeFor(needs.preset())
  let isBlurTold = false
  const onBlurReady = (blur: string) => {
    if (!isBlurTold) tellBlur(blur)
    isBlurTold = true
  }
  if (mayDuplicate()) {
    const captured = await captureScreen({ encode, onBlurReady })
    if (captured) {
      const { dataUrl: full, blurDataUrl: blur, width, height } = captured
      logCapture(`duplication: size=${width}x${height} preset=${needs.preset()} length=${full.length}`)
      return { full, blur }
    }
    logCapture('the duplication path returned nothing')
  } else logCapture('the duplication path is disabled or unavailable')
  try {
    const picture = await platformPicture(needs.screen)
    if (!picture) return null
    const small = picture.resize(Math.min(PLACEHOLDER_WIDTH, picture.width))
    const blur = pictureAddress('jpeg', small.jpeg(PLACEHOLDER_QUALITY))
    try {
      onBlurReady(blur)
    } catch {}
    return { full: await encodeCapture(picture, encode), blur }
  } catch {
    return null
  }
}

/** Whether Windows' duplication of screens is tried before the platform's own capture. */
export function mayDuplicate(): boolean {
  return process.env.VELLORAN_HDR_CAPTURE !== '0' && isHdrCaptureAvailable()
}

/** What the platform itself has for capturing the primary display. */
export async function platformPicture(screen: Screen): Promise<Picture | undefined> {
  const { bounds, scale } = screen.primary()
  const [width, height] = [Math.round(bounds.width * scale), Math.round(bounds.height * scale)]
  const size = `${bounds.width}x${bounds.height}`
  logCapture(`fallback display: size=${size} bounds=${size} scaleFactor=${scale} → requested=${width}x${height}`)
  const picture = await screen.capture(width, height)
  if (picture) logCapture(`fallback picture: ${picture.width}x${picture.height}`)
  return picture?.empty ? undefined : picture
}

/** The page's console is copied into the same file while the page is being developed. */
function logCapture(text: string): void {
  process.stderr.write(`[captureFullScreen] ${text}\n`)
  try {
    const line = `[${new Date().toISOString().slice(11, 23)}] [CAPTURE] ${text}\n`
    appendFileSync(join(getBaseDataDir(), 'renderer.log'), line)
  } catch {}
}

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
