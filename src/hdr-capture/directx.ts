/*
 * Wraps the DXGI and Direct3D 11 calls that capturing a screen takes. Interface methods are called
 * by their slot in the object's method table, and structures are read from raw buffers at the byte
 * offsets of 64-bit Windows. The path leads from a factory to an adapter, its output, a newer
 * interface of that output and a duplication, whose frames are copied to a staging texture and
 * mapped for reading. No state is kept here: callers hold the pointers and owe a release for them,
 * as COM asks.
 */
import {
  callMethod,
  checkHResult,
  DXGI_ERROR_NOT_FOUND,
  entryPoint,
  guid,
  isFailure,
  type Pointer,
  pointerIn,
  queryInterface,
  received,
} from './com.ts'

/**
 * Each identity belongs to one method table, so it and the slot numbers used below have to change
 * together.
 */
const IDXGI_FACTORY_1 = '770aae78-f26f-4dba-a829-253c83d1b387'
const IDXGI_OUTPUT_1 = '00cddea8-939b-4b83-a340-a685226666cc'
const IDXGI_OUTPUT_5 = '80a07424-ab52-42eb-833c-0c42fd282d98'
const IDXGI_OUTPUT_6 = '068346e8-aaec-4b84-add7-137f513f77a1'
const ID3D11_TEXTURE_2D = '6f15aaf2-d208-4e89-9ab4-489535d34f9c'

const CREATE_DEVICE =
  'int32_t __stdcall D3D11CreateDevice(void *adapter, uint32_t driver, void *software, uint32_t flags, void *levels, uint32_t count, uint32_t sdk, void *device, void *level, void *context)'
const HARDWARE = 1
/**
 * Windows tries these in order and takes the first that the hardware has, so the highest stands
 * first.
 */
const FEATURE_LEVELS = [0xb000, 0xa100, 0xa000]
const SDK_VERSION = 7
/**
 * A staging texture cannot be bound for drawing, which is why its description has 0 for the bind
 * flags.
 */
const STAGING = 3
const CPU_READ = 0x20000
const MAP_READ = 1

/** What a screen tells of itself; luminances in nits. */
export type HdrMetadata = {
  bitsPerColor: number
  colorSpace: number
  redPrimary: Point
  greenPrimary: Point
  bluePrimary: Point
  whitePoint: Point
  minLuminance: number
  maxLuminance: number
  maxFullFrameLuminance: number
}
/**
 * A chromaticity, not a place on the screen.
 */
type Point = [x: number, y: number]

export function createFactory1(): Pointer {
  const create = entryPoint('dxgi.dll', 'int32_t __stdcall CreateDXGIFactory1(void *id, void *factory)')
  return received('CreateDXGIFactory1', out => create(guid(IDXGI_FACTORY_1), out))
}

/**
 * Callers can count the index up from 0 until null comes.
 */
export function enumAdapters1(factory: Pointer, index: number): Pointer | null {
  return nth(factory, 12, index, 'IDXGIFactory1::EnumAdapters1')
}

export function enumOutputs(adapter: Pointer, index: number): Pointer | null {
  return nth(adapter, 7, index, 'IDXGIAdapter::EnumOutputs')
}

/**
 * Asks for one item of a list that does not tell its length. Running past the end is an answer and
 * gives null; other failures are thrown on, with the index in their text, as in
 * "IDXGIAdapter::EnumOutputs(2)".
 */
function nth(of: Pointer, slot: number, index: number, context: string): Pointer | null {
  try {
    return received(`${context}(${index})`, out => callMethod(of, slot, ['uint32_t', 'void *'], index, out))
  } catch (error) {
    if (isFailure(error, DXGI_ERROR_NOT_FOUND)) return null
    throw error
  }
}

/** Whether it is the person's main display, where the desktop's coordinates begin. */
export function isPrimary(output: Pointer): boolean {
  // The device name takes the first 64 bytes, 32 UTF-16 units; the desktop rectangle follows with
  // its left at 64 and its top at 68. Both are signed, since a screen left of the main one has a
  // negative left.
  const description = Buffer.alloc(96)
  callMethod(output, 7, ['void *'], description)
  return description.readInt32LE(64) === 0 && description.readInt32LE(68) === 0
}

export function getOutput1(output: Pointer): Pointer {
  return queryInterface(output, IDXGI_OUTPUT_1, 'IDXGIOutput1')
}

/**
 * The result is a further reference to the same output, to be released besides the one passed in.
 */
export function tryGetOutput5(output: Pointer): Pointer | null {
  return tried(() => queryInterface(output, IDXGI_OUTPUT_5, 'IDXGIOutput5'))
}

export function tryGetOutput6(output: Pointer): Pointer | null {
  return tried(() => queryInterface(output, IDXGI_OUTPUT_6, 'IDXGIOutput6'))
}

/**
 * Makes a missing interface an ordinary case, as on a Windows that is too old for it. Whatever
 * else is thrown gives null too.
 */
function tried(ask: () => Pointer): Pointer | null {
  try {
    return ask()
  } catch {
    return null
  }
}

export function getOutputDesc1(output6: Pointer): HdrMetadata {
  // The first 96 bytes are laid out as in the description that isPrimary reads. The last field
  // ends at 148, and alignment to 8 bytes brings the size to 152.
  const description = Buffer.alloc(152)
  checkHResult(callMethod(output6, 27, ['void *'], description), 'IDXGIOutput6::GetDesc1')
  const float = (at: number) => description.readFloatLE(at)
  // Two floats side by side: point(104) reads x at 104 and y at 108, and the next point starts at
  // 112.
  const point = (at: number): Point => [float(at), float(at + 4)]
  return {
    bitsPerColor: description.readUInt32LE(96),
    colorSpace: description.readUInt32LE(100),
    redPrimary: point(104),
    greenPrimary: point(112),
    bluePrimary: point(120),
    whitePoint: point(128),
    minLuminance: float(136),
    maxLuminance: float(140),
    maxFullFrameLuminance: float(144),
  }
}

/** The output's picture in the first of these formats that it can give. */
export function duplicateOutput1(output5: Pointer, device: Pointer, formats: number[]): Pointer {
  // After the device come the flags, which have to be 0, the number of formats and the formats
  // themselves as 32-bit numbers.
  const takes = ['void *', 'uint32_t', 'uint32_t', 'void *', 'void *']
  return received('IDXGIOutput5::DuplicateOutput1', out =>
    callMethod(output5, 26, takes, device, 0, formats.length, Uint32Array.from(formats), out),
  )
}

/**
 * Takes no list of formats, and needs only the older interface that getOutput1 gives.
 */
export function duplicateOutput(output1: Pointer, device: Pointer): Pointer {
  return received('IDXGIOutput1::DuplicateOutput', out => callMethod(output1, 22, ['void *', 'void *'], device, out))
}

export function getDuplicationDesc(duplication: Pointer): { width: number; height: number; format: number } {
  const description = Buffer.alloc(36)
  // This GetDesc returns nothing in Windows, so there is no code to check.
  callMethod(duplication, 7, ['void *'], description)
  // Width and height are followed by the refresh rate, a fraction of two 32-bit numbers at 8 and
  // 12, so the format comes at 16.
  const [width, height, format] = [0, 4, 16].map(at => description.readUInt32LE(at)) as [number, number, number]
  return { width, height, format }
}

/** Waits for the next picture. Without accumulated frames only the pointer has moved. */
export function acquireNextFrame(duplication: Pointer, waitMs: number): { frames: number; resource: Pointer } {
  const info = Buffer.alloc(48)
  // A wait that runs out is a failure with DXGI_ERROR_WAIT_TIMEOUT, not an empty result. A frame
  // that was acquired has to go back through releaseFrame before the next is asked for, even if
  // its count is 0.
  const resource = received('IDXGIOutputDuplication::AcquireNextFrame', out =>
    callMethod(duplication, 8, ['uint32_t', 'void *', 'void *'], waitMs, info, out),
  )
  return { frames: info.readUInt32LE(16), resource }
}

/** Whether there was a frame to release is nobody's concern. */
export function releaseFrame(duplication: Pointer): void {
  try {
    callMethod(duplication, 14, [])
  } catch {}
}

/**
 * A frame arrives as a general DXGI resource; this asks the same object for its Direct3D side and
 * adds a reference of its own.
 */
export function resourceToTexture2D(resource: Pointer): Pointer {
  return queryInterface(resource, ID3D11_TEXTURE_2D, 'ID3D11Texture2D')
}

type Device = { device: Pointer; context: Pointer; featureLevel: number }

/** Opens the graphics device of the first adapter. */
export function createDevice(): Device {
  const create = entryPoint('d3d11.dll', CREATE_DEVICE)
  // Room for what Windows writes: two pointers of 8 bytes and a level of 4.
  const [device, level, context] = [Buffer.alloc(8), Buffer.alloc(4), Buffer.alloc(8)]
  const levels = Uint32Array.from(FEATURE_LEVELS)
  // Without an adapter Windows takes its default one. The second null would be a software
  // renderer's module, which goes with another kind of driver.
  checkHResult(
    create(null, HARDWARE, null, 0, levels, levels.length, SDK_VERSION, device, level, context),
    'D3D11CreateDevice',
  )
  const made = { device: pointerIn(device), context: pointerIn(context) }
  // Besides guarding against empty pointers, this lets the compiler treat both as present below.
  if (!made.device || !made.context) throw new Error('D3D11CreateDevice returned success but output pointers are null')
  return { device: made.device, context: made.context, featureLevel: level.readUInt32LE() }
}

/** A picture that the processor can read, in the format of those that the screen shows. */
export function createStagingTexture(device: Pointer, width: number, height: number, format: number): Pointer {
  // Size, one level, one picture, its format, one sample of quality 0, and what it is for.
  const description = Uint32Array.of(width, height, 1, 1, format, 1, 0, STAGING, 0, CPU_READ, 0)
  // The null stands for initial data: there is none, so the contents are undefined until something
  // is copied in.
  return received('ID3D11Device::CreateTexture2D (staging)', out =>
    callMethod(device, 5, ['void *', 'void *', 'void *'], description, null, out),
  )
}

/**
 * The target comes first. Both textures need the same size and matching formats, and neither may
 * be mapped. The copy is only queued here and reports no failure.
 */
export function copyResource(context: Pointer, to: Pointer, from: Pointer): void {
  callMethod(context, 47, ['void *', 'void *'], to, from)
}

/** Where the texture's bytes lie until it is unmapped, and how far its rows are apart. */
export function mapStaging(context: Pointer, texture: Pointer): { data: Pointer; rowPitch: number } {
  const mapped = Buffer.alloc(16)
  const takes = ['void *', 'uint32_t', 'uint32_t', 'uint32_t', 'void *']
  // With 0 for the flags the call waits until the graphics device has finished copies into this
  // texture, so the bytes are complete when it returns.
  checkHResult(callMethod(context, 14, takes, texture, 0, MAP_READ, 0, mapped), 'ID3D11DeviceContext::Map')
  // The address fills the first 8 bytes, the row pitch the next 4. A pitch can exceed the width
  // times the bytes of a pixel, so row y starts at y * rowPitch.
  return { data: mapped.readBigUInt64LE(), rowPitch: mapped.readUInt32LE(8) }
}

/**
 * Ends the validity of the address from mapStaging; it has to come before the texture is copied to
 * again.
 */
export function unmapStaging(context: Pointer, texture: Pointer): void {
  callMethod(context, 15, ['void *', 'uint32_t'], texture, 0)
}
