/*
 * Runs whole captures against a simulated Windows from nativeScreen, which takes the frames, bytes
 * and failures a test wants and records the calls made and the objects still unreleased. A test
 * sets it up through windowsWith, captures, and then usually ends with expectAllReleased, which
 * also shuts the capture down. Log lines written to stderr are gathered in `said`, because some
 * behaviour, such as cache misses and retries, shows only there. The module under test keeps its
 * device and its availability between calls, so tests start by resetting it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type NativeScreen, nativeScreen } from '../../test/support/native-screen.ts'
import { captureScreen, captureScreenRaw } from './capture-screen.ts'
import { captureEncodeFor } from './picture-quality.ts'
import { captureOnce, isHdrCaptureAvailable, resetForTests, shutdownHdrCapture } from './screen-duplication.ts'

const [FP16, HDR10] = [10, 24]
const [INVALID_CALL, ACCESS_LOST, WAIT_TIMEOUT] = [0x887a0001, 0x887a0026, 0x887a0027]

let said: string[]
beforeEach(() => {
  // A new array for each test, and push returns the new length, so the mocked write reports true
  // as the real one would.
  said = []
  vi.spyOn(process.stderr, 'write').mockImplementation(line => Boolean(said.push(String(line))))
})
afterEach(() => vi.restoreAllMocks())

/**
 * The reset has to come first: availability keeps its first answer, so without it the library of
 * an earlier test would stay in use. Naming win32 and passing a loader lets this run on any
 * system.
 */
function windowsWith(given: Partial<NativeScreen> = {}): NativeScreen {
  resetForTests()
  const screen = nativeScreen(given)
  expect(isHdrCaptureAvailable('win32', () => screen.ffi)).toBe(true)
  return screen
}
/** Only what is kept for the next capture may be left, and nothing of it after the end. */
function expectAllReleased(screen: NativeScreen): void {
  // Device, context and factory may remain here because a capture leaves them in the cache;
  // shutting down must then release those too.
  expect(screen.unreleased().filter(kind => !['Device', 'Context', 'Factory'].includes(kind))).toEqual([])
  shutdownHdrCapture()
  expect(screen.unreleased()).toEqual([])
}
/**
 * Two by two pixels of four bytes, all sixteen different, so a byte that lands in the wrong place
 * shows.
 */
const PIXELS = Uint8Array.from({ length: 16 }, (_, i) => i + 1)

test('an ordinary screen gives its bytes as they are, and the device is kept', () => {
  const screen = windowsWith({ bytes: PIXELS })
  expect(captureOnce()).toMatchObject({
    pixels: PIXELS,
    width: 2,
    height: 2,
    hdr: false,
    hdrMetadata: { maxLuminance: 1000 },
  })
  // The second capture needs a frame of its own; it must find the device of the first one in the
  // cache.
  screen.frames = [1]
  captureOnce()
  expect(screen.calls.filter(name => name === 'D3D11CreateDevice')).toHaveLength(1)
  expect(said.filter(line => line.includes('cache MISS'))).toHaveLength(1)
  expectAllReleased(screen)
})

// 0x4100 is the half float 2.5, so 2.5 * 80 = 200 nits, which gives 230 with a peak of 1,000 nits.
// A peak of 400 squeezes the highlights less and gives 240. Multiplying by 0x100401 puts 592 into
// each of the three ten-bit fields.
test.each<[what: string, given: Partial<NativeScreen>, grey: number]>([
  ['half floats of a bright screen', { format: FP16, rowPitch: 16, bytes: words(Uint16Array, 0x4100, 16) }, 230],
  [
    'the same of a dimmer one',
    { format: FP16, rowPitch: 16, bytes: words(Uint16Array, 0x4100, 16), peakNits: 400 },
    240,
  ],
  ['HDR10', { format: HDR10, bytes: words(Uint32Array, 592 * 0x100401, 4) }, 230],
])('%s become ordinary colours', (_what, given, grey) => {
  const screen = windowsWith(given)
  const { pixels, hdr } = captureOnce()
  expect([hdr, ...pixels.subarray(0, 4)]).toEqual([true, grey, grey, grey, 255])
  expectAllReleased(screen)
})

test('space after the rows is left out', () => {
  // Rows of 8 bytes lie 12 apart, so the second starts at 12 and the data ends at 20: the last row
  // has no space after it. A 99 in the result would be padding that slipped through.
  const bytes = new Uint8Array(12 + 8).fill(99)
  bytes.set(PIXELS.subarray(0, 8))
  bytes.set(PIXELS.subarray(8), 12)
  expect(captureOnceOf({ bytes, rowPitch: 12 }).pixels).toEqual(PIXELS)
})

// Both cases end at DuplicateOutput: in the first the newer call is not even tried, in the second
// its HRESULT failure is caught and the older call follows.
test.each<[what: string, given: Partial<NativeScreen>, calls: string[]]>([
  ['an older Windows', { newer: [] }, ['DuplicateOutput']],
  ['a screen that refuses', { fails: { DuplicateOutput1: [INVALID_CALL] } }, ['DuplicateOutput1', 'DuplicateOutput']],
])('%s duplicates the older way', (_what, given, calls) => {
  const screen = windowsWith(given)
  captureOnce()
  expect(screen.calls.filter(name => name.startsWith('Duplicate'))).toEqual(calls)
  expectAllReleased(screen)
})

test('the first picture is waited for, past frames that only tell of the pointer', () => {
  // The timeout and the two frames with a count of 0 each lead to one redraw request, which makes
  // three. Only the two empty frames count as retries, so the log says 2.
  const screen = windowsWith({ frames: [0, 0, 3], fails: { AcquireNextFrame: [WAIT_TIMEOUT] } })
  captureOnce()
  expect(screen.calls.filter(name => name === 'InvalidateRect')).toHaveLength(3)
  expect(said.find(line => line.includes('frame ready'))).toContain('AccumulatedFrames=3 retries=2')
  expectAllReleased(screen)
})

test('of several displays the primary one is captured, whichever number it has', () => {
  // The primary display is the one at 0, here number 1. The search stops there, so EnumOutputs
  // runs twice and the third display is not asked for.
  const screen = windowsWith({ displays: [2560, 0, -1920], bytes: PIXELS })
  expect(captureOnce().pixels).toEqual(PIXELS)
  expect(screen.calls.filter(name => name === 'EnumOutputs')).toHaveLength(2)
  expectAllReleased(screen)
})

test('another display is captured by its number, or a part of it', async () => {
  windowsWith({ displays: [0, 1920], bytes: PIXELS })
  expect(captureOnce({ outputIndex: 1 }).pixels).toEqual(PIXELS)
  expect(() => captureOnce({ outputIndex: 3 })).toThrow('hdr-capture: no DXGI output at index 3')

  // The picture is two pixels wide: a region from x = 1 keeps its last column, while one from x =
  // 2 has nothing left. captureScreen answers that with null and a log line instead of throwing.
  const part = (x: number) => {
    windowsWith({ bytes: PIXELS })
    return captureScreen({ encode: captureEncodeFor('maximum'), region: { x, y: 0, width: 1, height: 2 } })
  }
  expect(await part(1)).toMatchObject({ width: 1, height: 2, hdr: false })
  expect(await part(2)).toBeNull()
  expect(said.at(-1)).toContain('capture failed: captureScreen: region has zero area after clamping')
})

// The failures strike at successive stages, from opening the factory to mapping the copy, so that
// the cleanup is tried with few and with many objects held. The unknown format is noticed after
// the GPU copy but before anything is mapped.
test.each<[what: string, given: Partial<NativeScreen>, message: string]>([
  ['no adapter', { fails: { EnumAdapters1: [0x887a0002] } }, 'hdr-capture: no DXGI adapter found'],
  ['no such screen', { displays: [2560] }, 'hdr-capture: no DXGI output at index 0'],
  [
    'a screen that never changes',
    { frames: [] },
    'hdr-capture: no frame with pixel content arrived within retry budget',
  ],
  ['an unknown format', { format: 28 }, 'hdr-capture: unsupported format 28'],
  ...(
    [
      ['CreateDXGIFactory1', 'CreateDXGIFactory1'],
      ['EnumOutputs', 'IDXGIAdapter::EnumOutputs(0)'],
      ['AcquireNextFrame', 'IDXGIOutputDuplication::AcquireNextFrame'],
      ['Resource as another', 'QueryInterface (ID3D11Texture2D)'],
      ['CreateTexture2D', 'ID3D11Device::CreateTexture2D (staging)'],
      ['Map', 'ID3D11DeviceContext::Map'],
    ] as const
  ).map(([method, context]): [string, Partial<NativeScreen>, string] => [
    `a failed ${method}`,
    { fails: { [method]: [INVALID_CALL] } },
    `${context}: DXGI_ERROR_INVALID_CALL: the application provided invalid parameter data (0x887A0001)`,
  ]),
  [
    'neither way to duplicate',
    { fails: { DuplicateOutput1: [INVALID_CALL], DuplicateOutput: [0x80070005] } },
    'IDXGIOutput1::DuplicateOutput: E_ACCESSDENIED: general access denied (0x80070005)',
  ],
])('%s is told, and nothing stays behind', (_what, given, message) => {
  const screen = windowsWith(given)
  expect(() => captureOnce()).toThrow(message)
  expectAllReleased(screen)
})

// One loss is survived by captureScreenRaw, and three by captureScreen.
test.each([
  [1, true, true],
  [2, false, true],
  [3, false, true],
  [4, false, false],
])('after a device was lost %i times, pixels are had: %s, and a picture: %s', async (times, pixels, picture) => {
  // Each listed failure stands for one lost device, so both calls below get a simulated screen
  // with a full list.
  const lost = () => ({ fails: { AcquireNextFrame: Array(times).fill(ACCESS_LOST) } })
  const first = windowsWith(lost())
  expect(captureScreenRaw() !== null).toBe(pixels)
  expectAllReleased(first)
  const second = windowsWith(lost())
  const blurred = vi.fn()
  const captured = await captureScreen({ encode: captureEncodeFor('maximum'), onBlurReady: blurred })
  expect([captured !== null, blurred.mock.calls.length]).toEqual([picture, picture ? 1 : 0])
  // A loss empties the cache, so the next try opens another device: one loss makes two devices,
  // and three or four losses make four.
  expect(second.calls.filter(name => name === 'D3D11CreateDevice')).toHaveLength(Math.min(4, times + 1))
  expectAllReleased(second)
})

test('no other system is asked, however often', () => {
  resetForTests()
  expect(isHdrCaptureAvailable('linux')).toBe(false)
  // Win32 with a working library is still refused, since the answer given for linux stays until a
  // reset.
  expect(isHdrCaptureAvailable('win32', () => nativeScreen().ffi)).toBe(false)
  expect(captureScreenRaw()).toBeNull()
})

function captureOnceOf(given: Partial<NativeScreen>) {
  windowsWith(given)
  return captureOnce()
}
/**
 * The count is in words, not bytes: sixteen half floats or four 32-bit words both fill a picture
 * of two by two pixels.
 */
function words(Kind: typeof Uint16Array | typeof Uint32Array, word: number, count: number): Uint8Array {
  return new Uint8Array(new Kind(count).fill(word).buffer)
}
