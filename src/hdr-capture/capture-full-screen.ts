import { appendFileSync } from 'node:fs'
import { join } from 'node:path'
import { pictureAddress } from '../base/data-address.ts'
import type { ColorsPreview } from '../channels/capture.ts'
import type { Screen } from '../desktop/desktop.ts'
import type { Picture } from '../desktop/picture.ts'
import { getBaseDataDir } from '../install/base-data-folder.ts'
import { captureScreen } from './capture-screen.ts'
import { captureEncodeFor, encodeCapture } from './picture-quality.ts'
import { isHdrCaptureAvailable } from './screen-duplication.ts'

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
