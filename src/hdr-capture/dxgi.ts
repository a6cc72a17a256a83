/*
 * Finds screens through DXGI, reads what they can show and fetches their pictures. A factory lists
 * adapters, an adapter lists outputs, and an output is asked for the newer interface that a
 * description or a duplication needs. Frames are then acquired and released in turn on the
 * duplication. The end of a list and an interface that is not there come back as null, while other
 * failures in finding, describing or duplicating are thrown.
 */
import { callMethod, entryPoint, guid, type Pointer, queryInterface, received } from './com.ts'
import { checkHResult, DXGI_ERROR_NOT_FOUND, isFailure } from './hresult.ts'

const IDXGI_FACTORY_1 = '770aae78-f26f-4dba-a829-253c83d1b387'
const IDXGI_OUTPUT_1 = '00cddea8-939b-4b83-a340-a685226666cc'
const IDXGI_OUTPUT_5 = '80a07424-ab52-42eb-833c-0c42fd282d98'
const IDXGI_OUTPUT_6 = '068346e8-aaec-4b84-add7-137f513f77a1'
const ID3D11_TEXTURE_2D = '6f15aaf2-d208-4e89-9ab4-489535d34f9c'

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
type Point = [x: number, y: number]

export function createFactory1(): Pointer {
  const create = entryPoint('dxgi.dll', 'int32_t __stdcall CreateDXGIFactory1(void *id, void *factory)')
  return received('CreateDXGIFactory1', out => create(guid(IDXGI_FACTORY_1), out))
}

/**
 * The adapter is a new reference that the caller has to release, apart from the factory.
 */
export function enumAdapters1(factory: Pointer, index: number): Pointer | null {
  return nth(factory, 12, index, 'IDXGIFactory1::EnumAdapters1')
}

export function enumOutputs(adapter: Pointer, index: number): Pointer | null {
  return nth(adapter, 7, index, 'IDXGIAdapter::EnumOutputs')
}

/**
 * The slot is the method's place in the table of `of`, counted from 0 with the inherited methods
 * included; a wrong one would call some other method with these arguments.
 */
function nth(of: Pointer, slot: number, index: number, context: string): Pointer | null {
  try {
    return received(`${context}(${index})`, out => callMethod(of, slot, ['uint32_t', 'void *'], index, out))
  } catch (error) {
    // Only this code means that the index lies past the end. A lost device, say, must not look
    // like a short list.
    if (isFailure(error, DXGI_ERROR_NOT_FOUND)) return null
    throw error
  }
}

/** Whether it is the person's main display, where the desktop's coordinates begin. */
export function isPrimary(output: Pointer): boolean {
  const description = Buffer.alloc(96)
  callMethod(output, 7, ['void *'], description)
  // The main screen's upper left corner is the origin, so both numbers are 0 there; a screen to
  // the right of one 1920 wide has 1920 at 64.
  return description.readInt32LE(64) === 0 && description.readInt32LE(68) === 0
}

export function getOutput1(output: Pointer): Pointer {
  return queryInterface(output, IDXGI_OUTPUT_1, 'IDXGIOutput1')
}

export function tryGetOutput5(output: Pointer): Pointer | null {
  return tried(() => queryInterface(output, IDXGI_OUTPUT_5, 'IDXGIOutput5'))
}

export function tryGetOutput6(output: Pointer): Pointer | null {
  return tried(() => queryInterface(output, IDXGI_OUTPUT_6, 'IDXGIOutput6'))
}

/**
 * Lets a caller fall back, for example from duplicateOutput1 to duplicateOutput when there is no
 * IDXGIOutput5.
 */
function tried(ask: () => Pointer): Pointer | null {
  try {
    return ask()
  } catch {
    return null
  }
}

export function getOutputDesc1(output6: Pointer): HdrMetadata {
  const description = Buffer.alloc(152)
  // Checked before anything is read: after a failure the buffer would still hold zeros, which look
  // like a screen without any light.
  checkHResult(callMethod(output6, 27, ['void *'], description), 'IDXGIOutput6::GetDesc1')
  const float = (at: number) => description.readFloatLE(at)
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
  // These types have to match the native parameters one for one, because nothing else describes
  // the method to the call.
  const takes = ['void *', 'uint32_t', 'uint32_t', 'void *', 'void *']
  return received('IDXGIOutput5::DuplicateOutput1', out =>
    callMethod(output5, 26, takes, device, 0, formats.length, Uint32Array.from(formats), out),
  )
}

/**
 * The device has to belong to the adapter that the output hangs on, or Windows refuses.
 */
export function duplicateOutput(output1: Pointer, device: Pointer): Pointer {
  return received('IDXGIOutput1::DuplicateOutput', out => callMethod(output1, 22, ['void *', 'void *'], device, out))
}

export function getDuplicationDesc(duplication: Pointer): { width: number; height: number; format: number } {
  const description = Buffer.alloc(36)
  callMethod(duplication, 7, ['void *'], description)
  // Byte offsets, not field numbers: 8 to 15 hold the refresh rate, which is passed over.
  const [width, height, format] = [0, 4, 16].map(at => description.readUInt32LE(at)) as [number, number, number]
  return { width, height, format }
}

/** Waits for the next picture. Without accumulated frames only the pointer has moved. */
export function acquireNextFrame(duplication: Pointer, waitMs: number): { frames: number; resource: Pointer } {
  // Windows fills this during the call below, so the count at 16 can be read only after it. It
  // tells how many pictures came since the last acquired frame.
  const info = Buffer.alloc(48)
  const resource = received('IDXGIOutputDuplication::AcquireNextFrame', out =>
    callMethod(duplication, 8, ['uint32_t', 'void *', 'void *'], waitMs, info, out),
  )
  return { frames: info.readUInt32LE(16), resource }
}

/** Whether there was a frame to release is nobody's concern. */
export function releaseFrame(duplication: Pointer): void {
  try {
    // The code that the call returns is dropped, and the catch covers a call that throws.
    callMethod(duplication, 14, [])
  } catch {}
}

/**
 * Needed before the picture can be used as a texture; the resource keeps its own reference, which
 * is released separately.
 */
export function resourceToTexture2D(resource: Pointer): Pointer {
  return queryInterface(resource, ID3D11_TEXTURE_2D, 'ID3D11Texture2D')
}
