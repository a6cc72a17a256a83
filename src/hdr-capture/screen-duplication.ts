/*
 * Takes one picture of a display through DXGI desktop duplication and returns it as tight BGRA
 * rows, with bright formats tone-mapped. captureOnce leads the way: it gets the cached device,
 * finds the output, duplicates it, waits for a frame with content, copies that to a staging
 * texture and reads the bytes back. Objects made for a single capture are gathered in a list and
 * released at its end, whether it succeeds or throws. Device, context and factory outlive it in a
 * module-wide cache, which is emptied when the device is lost or on shutdown.
 */
import {
  DEVICE_LOST,
  DXGI_ERROR_WAIT_TIMEOUT,
  entryPoint,
  type Ffi,
  HResultError,
  isFailure,
  loadKoffi,
  type Pointer,
  releaseAll,
  requireFfi,
  setFfi,
} from './com.ts'
import {
  acquireNextFrame,
  copyResource,
  createDevice,
  createFactory1,
  createStagingTexture,
  duplicateOutput,
  duplicateOutput1,
  enumAdapters1,
  enumOutputs,
  getDuplicationDesc,
  getOutput1,
  getOutputDesc1,
  type HdrMetadata,
  isPrimary,
  mapStaging,
  releaseFrame,
  resourceToTexture2D,
  tryGetOutput5,
  tryGetOutput6,
  unmapStaging,
} from './directx.ts'
import { tightRows, toneMapFp16BT709ToBgra8, toneMapHdr10BT2020ToBgra8 } from './tone-map.ts'

const R16G16B16A16_FLOAT = 10
const R10G10B10A2_UNORM = 24
const B8G8R8A8_UNORM = 87

/**
 * When nothing arrives, 50 waits of 100 ms block the process for about five seconds before the
 * capture gives up.
 */
const FRAME_TRIES = 50
const FRAME_WAIT_MS = 100

/** A screen's picture: four bytes for each pixel, blue first, row by row. */
export type Bgra = { pixels: Uint8Array; width: number; height: number }
export type RawCapture = Bgra & {
  /**
   * Equals width * 4, because any padding between rows has been removed by then.
   */
  rowStride: number
  /** It was brighter than ordinary screens, and brought to their colours. */
  hdr: boolean
  /**
   * The DXGI format of the duplicated screen before conversion; `pixels` are BGRA whatever it
   * says.
   */
  sourceFormat: number
  hdrMetadata?: HdrMetadata
}

type Cache = { device: Pointer; context: Pointer; factory: Pointer }
/** Kept from one capture to the next: opening it takes long. */
let _deviceCache: Cache | undefined
let available: boolean | undefined

/** Whether Windows' duplication of screens may be tried. The first answer stays. */
export function isHdrCaptureAvailable(platform = process.platform, load = loadKoffi): boolean {
  available ??= platform === 'win32' && isLoaded(load)
  return available
}

/**
 * Success also stores the library through setFfi, where requireFfi finds it, so availability has
 * to be asked before any native call. A loader that throws just means no.
 */
function isLoaded(load: () => Ffi): boolean {
  try {
    setFfi(load())
    return true
  } catch {
    return false
  }
}

export type CaptureOutput = {
  /** The display's number among those of the first adapter; the primary display when there is none. */
  outputIndex?: number
}

/** Captures a display. It does not yield, so no two captures meet. Throws when there is no picture to be had. */
export function captureOnce({ outputIndex }: CaptureOutput = {}): RawCapture {
  if (!isHdrCaptureAvailable())
    throw new Error('hdr-capture: the foreign-function library is not available on this platform')
  // Objects are listed as soon as they are had, so that a throw at the next step still releases
  // them. Nulls may be listed too.
  const held: (Pointer | null)[] = []
  const hold: Hold = object => {
    held.push(object)
    return object
  }
  const clock = phaseClock()
  // These two need more than a release at the end: a frame to give back and a texture to unmap.
  // They are set only once there is something to undo.
  let duplication: Pointer | undefined
  let mapped: { context: Pointer; texture: Pointer } | undefined
  try {
    const { device, context, factory } = openedDevice(clock)
    const adapter = hold(enumAdapters1(factory, 0))
    if (!adapter) throw new Error('hdr-capture: no DXGI adapter found')
    const output = hold(outputIndex === undefined ? primaryOutput(adapter) : enumOutputs(adapter, outputIndex))
    if (!output) throw new Error(`hdr-capture: no DXGI output at index ${outputIndex ?? 0}`)
    clock.done('enumerate')

    const duplicated = duplicateWithHdrFallback(output, device, hold)
    duplication = duplicated.duplication
    const { width, height, format } = getDuplicationDesc(duplication)
    clock.done('duplicate')
    const resource = hold(nextPicture(duplication))
    clock.done('acquireFrame')

    const texture = hold(resourceToTexture2D(resource))
    const staging = hold(createStagingTexture(device, width, height, format))
    // The CPU cannot map the desktop's own texture, hence the staging copy. The copy must be
    // issued before releaseFrame, after which the frame's surface is no longer ours to use.
    copyResource(context, staging, texture)
    releaseFrame(duplication)
    clock.done('gpuCopy')

    // An unsupported format throws here, before anything is mapped.
    const rowBytes = width * bytesPerPixel(format)
    const { data, rowPitch } = mapStaging(context, staging)
    mapped = { context, texture: staging }
    // The last row is counted without padding, since the mapping need not reach further: two rows
    // of 8 bytes with a pitch of 12 make 12 * 1 + 8 = 20 bytes. The address holds only until the
    // unmapping below.
    const bytes: Uint8Array = requireFfi().decode(data, 'uint8_t', rowPitch * (height - 1) + rowBytes)
    unmapStaging(context, staging)
    // Cleared so that the cleanup does not unmap a second time; if decoding throws, it is still
    // set and the cleanup does it.
    mapped = undefined
    clock.done('readback')

    const { metadata } = duplicated
    const pixels = toBgra8(format, tightRows(bytes, rowPitch, rowBytes, height), width, height, metadata?.maxLuminance)
    clock.done('toneMap')
    const hdr = format !== B8G8R8A8_UNORM
    say(`OK ${width}x${height} format=0x${format.toString(16)} hdr=${hdr} total=${clock.total()}ms ${clock.phases()}`)
    return { pixels, width, height, rowStride: width * 4, hdr, sourceFormat: format, hdrMetadata: metadata }
  } catch (error) {
    // A lost device cannot be used again, so the cache is emptied before the error goes on, and a
    // caller that tries again gets a new one. The shift makes a signed code print as usual:
    // -2005270490 becomes 887a0026.
    if (isFailure(error, ...DEVICE_LOST)) {
      invalidateDeviceCache(`HRESULT 0x${((error as HResultError).hresult >>> 0).toString(16)}`)
    }
    throw error
  } finally {
    const cleaning = phaseClock()
    if (mapped) unmapStaging(mapped.context, mapped.texture)
    cleaning.done('unmap')
    if (duplication) releaseFrame(duplication)
    cleaning.done('releaseFrame')
    releaseAll(held)
    cleaning.done(`releaseAll(${held.length})`)
    say(`cleanup: ${cleaning.phases()}`)
  }
}

/**
 * Gives back the very type it was handed, so a result that may be null still has to be checked by
 * the caller.
 */
type Hold = <Held extends Pointer | null>(object: Held) => Held

export function shutdownHdrCapture(): void {
  invalidateDeviceCache('app shutdown')
}

function openedDevice(clock: PhaseClock): Cache {
  const isCached = _deviceCache !== undefined
  _deviceCache ??= openDevice()
  clock.done(isCached ? 'deviceCached' : 'device')
  return _deviceCache
}

function openDevice(): Cache {
  const { device, context } = createDevice()
  try {
    const factory = createFactory1()
    say('cache MISS: created device + factory')
    return { device, context, factory }
  } catch (error) {
    // Nothing is in the cache yet, so if the factory fails nobody else would release these two.
    releaseAll([device, context])
    throw error
  }
}

function invalidateDeviceCache(reason: string): void {
  if (!_deviceCache) return
  say(`cache INVALIDATED: ${reason}`)
  const { device, context, factory } = _deviceCache
  // Forgotten before the release, so no later capture can pick up freed pointers; a second call
  // finds nothing and returns.
  _deviceCache = undefined
  releaseAll([device, context, factory])
}

/** Windows numbers its displays as it likes. */
function primaryOutput(adapter: Pointer): Pointer | null {
  // The caller owns the output that is returned; those passed over are released here. Running past
  // the last display ends the search with null.
  for (let index = 0; ; index++) {
    const output = enumOutputs(adapter, index)
    if (!output || isPrimary(output)) return output
    releaseAll([output])
  }
}

/** Follows what the output shows, in its full brightness where that can be had. */
function duplicateWithHdrFallback(output: Pointer, device: Pointer, hold: Hold) {
  const output6 = tryGetOutput6(output)
  const output5 = hold(tryGetOutput5(output))
  hold(output6)
  const metadata = output6 ? metadataOf(output6) : undefined
  try {
    if (output5) {
      // Offering half floats lets an HDR desktop arrive unclipped, while BGRA serves an ordinary
      // one.
      const formats = [R16G16B16A16_FLOAT, B8G8R8A8_UNORM]
      return { duplication: hold(duplicateOutput1(output5, device, formats)), metadata }
    }
  } catch (error) {
    // A refusal from Windows leads on to the older call below; any other error is not about
    // duplication and goes up.
    if (!(error instanceof HResultError)) throw error
  }
  const output1 = getOutput1(output)
  try {
    return { duplication: hold(duplicateOutput(output1, device)), metadata }
  } finally {
    // Needed for this one call only, so it is released at once and not put on the list.
    releaseAll([output1])
  }
}

function metadataOf(output6: Pointer): HdrMetadata | undefined {
  // The metadata only refines the tone mapping, so failing to read it must not cost the picture.
  try {
    return getOutputDesc1(output6)
  } catch {
    return undefined
  }
}

/** The first frame with a picture: one may come late, and others only tell that the pointer has moved. */
function nextPicture(duplication: Pointer): Pointer {
  // Counts frames without a picture, not timeouts, and serves only the log line.
  let retries = 0
  for (let attempt = 0; attempt < FRAME_TRIES; attempt++) {
    try {
      const { frames, resource } = acquireNextFrame(duplication, FRAME_WAIT_MS)
      if (frames > 0) {
        if (retries > 0) say(`frame ready: AccumulatedFrames=${frames} retries=${retries}`)
        return resource
      }
      // A frame must be given back before the next one can be acquired.
      releaseFrame(duplication)
      releaseAll([resource])
      retries++
    } catch (error) {
      // A timeout only means that nothing has changed yet. Other failures, a lost device among
      // them, go up to captureOnce.
      if (!isFailure(error, DXGI_ERROR_WAIT_TIMEOUT)) throw error
    }
    nudgeDesktop()
  }
  throw new Error('hdr-capture: no frame with pixel content arrived within retry budget')
}

/** Has all windows draw themselves again, so that the screen shows something new. */
function nudgeDesktop(): void {
  // A null window means all of them. This is only a help: if it fails, the loop simply goes on
  // waiting.
  try {
    entryPoint('user32.dll', 'bool __stdcall InvalidateRect(void *window, void *rectangle, bool erase)')(
      null,
      null,
      false,
    )
  } catch {}
}

function bytesPerPixel(format: number): number {
  if (format === R16G16B16A16_FLOAT) return 8
  if (format === B8G8R8A8_UNORM || format === R10G10B10A2_UNORM) return 4
  throw new Error(`hdr-capture: unsupported format ${format}`)
}

function toBgra8(format: number, rows: Uint8Array, width: number, height: number, sourcePeakNits?: number): Uint8Array {
  // Already in the wanted layout. For the others the rows are tight, so length / height is the
  // exact row size; an undefined peak becomes the tone mapper's default of 1,000 nits.
  if (format === B8G8R8A8_UNORM) return rows
  const toneMap = format === R16G16B16A16_FLOAT ? toneMapFp16BT709ToBgra8 : toneMapHdr10BT2020ToBgra8
  return toneMap(rows, rows.length / height, width, height, { sourcePeakNits })
}

type PhaseClock = { done(phase: string): void; phases(): string; total(): number }

function phaseClock(): PhaseClock {
  const start = performance.now()
  const phases: string[] = []
  // Moves on with each finished phase, so total() runs to the end of the last phase and not to the
  // moment it is asked.
  let last = start
  return {
    done(phase) {
      const now = performance.now()
      phases.push(`${phase}=${Math.round(now - last)}ms`)
      last = now
    },
    phases: () => phases.join(' '),
    total: () => Math.round(last - start),
  }
}

export function say(line: string): void {
  process.stderr.write(`[HDR Capture] ${line}\n`)
}

export function resetForTests(): void {
  // Drops the cached device without releasing it; shutdownHdrCapture is the one that releases.
  available = undefined
  _deviceCache = undefined
  setFfi(undefined)
}
