import { callMethod, entryPoint, type Pointer, pointerIn, received } from './com.ts'
import { checkHResult } from './hresult.ts'

const CREATE_DEVICE =
  'int32_t __stdcall D3D11CreateDevice(void *adapter, uint32_t driver, void *software, uint32_t flags, void *levels, uint32_t count, uint32_t sdk, void *device, void *level, void *context)'
const HARDWARE = 1
const FEATURE_LEVELS = [0xb000, 0xa100, 0xa000]
const SDK_VERSION = 7
const STAGING = 3
const CPU_READ = 0x20000
const MAP_READ = 1

type Device = { device: Pointer; context: Pointer; featureLevel: number }

/** Opens the graphics device of the first adapter. */
export function createDevice(): Device {
  const create = entryPoint('d3d11.dll', CREATE_DEVICE)
  const [device, level, context] = [Buffer.alloc(8), Buffer.alloc(4), Buffer.alloc(8)]
  const levels = Uint32Array.from(FEATURE_LEVELS)
  checkHResult(
    create(null, HARDWARE, null, 0, levels, levels.length, SDK_VERSION, device, level, context),
    'D3D11CreateDevice',
  )
  const made = { device: pointerIn(device), context: pointerIn(context) }
  if (!made.device || !made.context) throw new Error('D3D11CreateDevice returned success but output pointers are null')
  return { device: made.device, context: made.context, featureLevel: level.readUInt32LE() }
}

/** A picture that the processor can read, in the format of those that the screen shows. */
export function createStagingTexture(device: Pointer, width: number, height: number, format: number): Pointer {
  // Size, one level, one picture, its format, one sample of quality 0, and what it is for.
  const description = Uint32Array.of(width, height, 1, 1, format, 1, 0, STAGING, 0, CPU_READ, 0)
  return received('ID3D11Device::CreateTexture2D (staging)', out =>
    callMethod(device, 5, ['void *', 'void *', 'void *'], description, null, out),
  )
}

export function copyResource(context: Pointer, to: Pointer, from: Pointer): void {
  callMethod(context, 47, ['void *', 'void *'], to, from)
}

/** Where the texture's bytes lie until it is unmapped, and how far its rows are apart. */
export function mapStaging(context: Pointer, texture: Pointer): { data: Pointer; rowPitch: number } {
  const mapped = Buffer.alloc(16)
  const takes = ['void *', 'uint32_t', 'uint32_t', 'uint32_t', 'void *']
  checkHResult(callMethod(context, 14, takes, texture, 0, MAP_READ, 0, mapped), 'ID3D11DeviceContext::Map')
  return { data: mapped.readBigUInt64LE(), rowPitch: mapped.readUInt32LE(8) }
}

export function unmapStaging(context: Pointer, texture: Pointer): void {
  callMethod(context, 15, ['void *', 'uint32_t'], texture, 0)
}
