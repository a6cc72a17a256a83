// Capturing in Windows itself, or in Wine, which has all of it but the duplication of screens.
import koffi from 'koffi'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { captureScreenRaw } from './capture-screen.ts'
import { releaseAll } from './com.ts'
import {
  copyResource,
  createDevice,
  createFactory1,
  createStagingTexture,
  enumAdapters1,
  enumOutputs,
  getOutputDesc1,
  isPrimary,
  mapStaging,
  tryGetOutput5,
  tryGetOutput6,
  unmapStaging,
} from './directx.ts'
import { initGdiBindings, openScreenColours } from './screen-colours.ts'
import { isHdrCaptureAvailable, shutdownHdrCapture } from './screen-duplication.ts'

/**
 * Four bytes for each pixel, so the rows of 4 pixels below hold 16 bytes.
 */
const BGRA8 = 87

describe.runIf(process.platform === 'win32')('on Windows', () => {
  // Both have to be ready before the tests; comparing them as a pair shows which one is not.
  beforeAll(() => expect([isHdrCaptureAvailable(), initGdiBindings()]).toEqual([true, true]))
  afterAll(shutdownHdrCapture)

  test('a picture goes through the graphics device and comes back', () => {
    const { device, context } = createDevice()
    const [from, to] = [0, 1].map(() => createStagingTexture(device, 4, 2, BGRA8)) as [bigint, bigint]
    // 4 x 2 pixels of 4 bytes, each byte telling its own position.
    const pixels = Uint8Array.from({ length: 32 }, (_, i) => i)
    const written = mapStaging(context, from)
    // Row by row, since the texture's rows may lie further apart than 16 bytes.
    for (let y = 0; y < 2; y++)
      koffi.encode(written.data, y * written.rowPitch, 'uint8_t', pixels.subarray(y * 16, y * 16 + 16), 16)
    // A texture that is still mapped cannot take part in a copy.
    unmapStaging(context, from)
    copyResource(context, to, from)
    const { data, rowPitch } = mapStaging(context, to)
    // Looks at the second row, bytes 16 to 31, which is found only if the row pitch is respected.
    expect([...koffi.decode(data, rowPitch, 'uint8_t', 16)]).toEqual([...pixels.subarray(16)])
    unmapStaging(context, to)
    releaseAll([device, context, from, to])
  })

  test('the screen tells of itself, and is captured or nothing comes of it', () => {
    const factory = createFactory1()
    const adapter = enumAdapters1(factory, 0)!
    const output = enumOutputs(adapter, 0)!
    expect(isPrimary(output)).toBe(true)
    const [output5, output6] = [tryGetOutput5(output), tryGetOutput6(output)]
    // Far past the end of both lists, where null is expected and not an error.
    expect([enumAdapters1(factory, 99), enumOutputs(adapter, 99)]).toEqual([null, null])
    // Wants IDXGIOutput6 to be there, but a screen may give 0 for its luminance.
    expect(getOutputDesc1(output6!).maxLuminance).toBeGreaterThanOrEqual(0)
    releaseAll([factory, adapter, output, output5, output6])
    // No capture is accepted; one that comes has to have four bytes for each pixel.
    const captured = captureScreenRaw()
    if (captured) expect(captured.pixels).toHaveLength(captured.width * captured.height * 4)
  })

  test('colours are read from the screen around a place', () => {
    const [user32, gdi32] = [koffi.load('user32.dll'), koffi.load('gdi32.dll')]
    const screen = user32.func('intptr_t __stdcall GetDC(intptr_t window)')(0)
    const paint = gdi32.func('uint32_t __stdcall SetPixel(intptr_t context, int x, int y, uint32_t colour)')
    // Windows has red in the lowest byte of a colour: 0x0000ff is pure red, and 0x563412 below
    // reads as 123456.
    for (let x = 90; x <= 110; x++) for (let y = 90; y <= 110; y++) paint(screen, x, y, 0x0000ff)
    paint(screen, 100, 100, 0x563412)
    const colours = openScreenColours()
    const around = colours.around({ x: 100, y: 100 })
    // The text covers 11 x 11 pixels of six digits, 726 in all. The middle one is number 5 * 11 +
    // 5 = 60 and starts at 360; the first lies at 95, 95, inside the red square.
    expect([around.length, around.slice(0, 6), around.slice(360, 366)]).toEqual([726, 'ff0000', '123456'])
    // The middle pixel weighs most by itself, yet the red ones around it outweigh it together.
    expect(colours.palette({ x: 100, y: 100 })[0]!.hex).toBe('#ff0000')
    expect(colours.cursor().x).toBeGreaterThanOrEqual(0)
    colours.free()
  })
})
