// A screen as Windows' graphics interfaces show it: objects in native memory, called through their tables.
import koffi from 'koffi'
import type { Ffi, Pointer } from '../../src/hdr-capture/com.ts'

export type NativeScreen = {
  /** What the next calls of a method answer instead, one after the other. */
  fails: Record<string, number[]>
  /** What the next frames hold: 0 is only a moved pointer. When none is left, the wait is over in vain. */
  frames: number[]
  /** The interfaces that there are beyond the oldest. */
  newer: string[]
  width: number
  height: number
  format: number
  rowPitch: number
  bytes: Uint8Array
  peakNits: number
  /** How far to the right each display begins; the primary one begins at 0. */
  displays: number[]
  /** The names of all calls, but for those that release. */
  calls: string[]
  /** What was given out and not released as often. */
  unreleased(): string[]
  /** The library that reaches all this, as if it had found Windows' own. */
  ffi: Ffi
}

const INTERFACES = new Map([
  ['00cddea8', 'Output1'],
  ['80a07424', 'Output5'],
  ['068346e8', 'Output6'],
  ['6f15aaf2', 'Texture'],
])
const [E_NOINTERFACE, NOT_FOUND, WAIT_TIMEOUT] = [0x80004002, 0x887a0002, 0x887a0027]
const P = 'void *'
const U = 'uint32_t'

export function nativeScreen(given: Partial<NativeScreen> = {}): NativeScreen {
  const living = new Map<Pointer, { kind: string; count: number }>()
  const tables = new Map<string, Pointer>()
  let bytesAt: Pointer

  const create = (kind: string, out: Pointer): number => {
    const object = koffi.alloc(P, 1)
    koffi.encode(object, P, tables.get(kind))
    koffi.encode(out, P, object)
    living.set(object, { kind, count: 1 })
    return 0
  }
  const put = (out: Pointer, fields: Record<number, number>, type = U) => {
    for (const [at, value] of Object.entries(fields)) koffi.encode(out, Number(at), type, value)
    return 0
  }
  const one = (kind: string) => (_self: Pointer, index: number, out: Pointer) => (index ? NOT_FOUND : create(kind, out))

  const add = (
    kind: string,
    methods: Record<string, [slot: number, takes: string[], act: (...values: never[]) => number]>,
  ) => {
    const table = koffi.alloc(P, 64)
    tables.set(kind, table)
    const all = {
      ...methods,
      [`${kind} as another`]: [0, [P, P], asAnother],
      release: [2, [], (self: Pointer) => --living.get(self)!.count],
    } as typeof methods
    for (const [name, [slot, takes, act]] of Object.entries(all)) {
      const called = (...values: never[]) => {
        if (name !== 'release') screen.calls.push(name)
        return (screen.fails[name]?.shift() ?? act(...values)) | 0
      }
      const type = koffi.pointer(koffi.proto('__stdcall', 'int32_t', [P, ...takes]))
      koffi.encode(table, slot * 8, P, koffi.register(called, type))
    }
  }
  const asAnother = (_self: Pointer, id: Pointer, out: Pointer) => {
    const wanted = INTERFACES.get(koffi.decode.uint32(id).toString(16).padStart(8, '0'))!
    return wanted === 'Output1' || wanted === 'Texture' || screen.newer.includes(wanted)
      ? create(wanted, out)
      : E_NOINTERFACE
  }

  const screen: NativeScreen = {
    fails: {},
    frames: [1],
    newer: ['Output5', 'Output6'],
    width: 2,
    height: 2,
    format: 87,
    rowPitch: 8,
    bytes: new Uint8Array(16),
    peakNits: 1000,
    displays: [0],
    calls: [],
    unreleased: () => [...living.values()].filter(({ count }) => count !== 0).map(({ kind }) => kind),
    ffi: {
      ...koffi,
      load: () => ({ func: (declaration: string) => functions[/(\w+)\(/.exec(declaration)![1]!]! }),
    } as never,
    ...given,
  }
  const functions: Record<string, (...values: never[]) => number> = {
    D3D11CreateDevice(...[, , , , , , , device, , context]: Buffer[]) {
      screen.calls.push('D3D11CreateDevice')
      create('Device', koffi.address(device))
      return create('Context', koffi.address(context))
    },
    CreateDXGIFactory1: (_id: Buffer, out: Buffer) =>
      (screen.fails.CreateDXGIFactory1?.shift() ?? create('Factory', koffi.address(out))) | 0,
    InvalidateRect: () => screen.calls.push('InvalidateRect'),
  }

  add('Factory', { EnumAdapters1: [12, [U, P], one('Adapter')] })
  let shown: number | undefined
  add('Adapter', {
    EnumOutputs: [
      7,
      [U, P],
      (_self: Pointer, index: number, out: Pointer) => {
        shown = screen.displays[index]
        return shown === undefined ? NOT_FOUND : create('Output', out)
      },
    ],
  })
  add('Output', { 'GetDesc of output': [7, [P], (_self: Pointer, out: Pointer) => put(out, { 64: shown! })] })
  add('Output1', {
    DuplicateOutput: [22, [P, P], (_self: Pointer, _device: Pointer, out: Pointer) => create('Duplication', out)],
  })
  add('Output5', {
    DuplicateOutput1: [26, [P, U, U, P, P], (...[, , , , , out]: Pointer[]) => create('Duplication', out!)],
  })
  add('Output6', { GetDesc1: [27, [P], (_self: Pointer, out: Pointer) => put(out, { 140: screen.peakNits }, 'float')] })
  add('Duplication', {
    GetDesc: [
      7,
      [P],
      (_self: Pointer, out: Pointer) => put(out, { 0: screen.width, 4: screen.height, 16: screen.format }),
    ],
    AcquireNextFrame: [
      8,
      [U, P, P],
      (_self: Pointer, _ms: number, info: Pointer, out: Pointer) => {
        const frames = screen.frames.shift()
        if (frames === undefined) return WAIT_TIMEOUT
        put(info, { 16: frames })
        return create('Resource', out)
      },
    ],
    ReleaseFrame: [14, [], () => 0],
  })
  add('Resource', {})
  add('Texture', {})
  add('Device', { CreateTexture2D: [5, [P, P, P], (...[, , , out]: Pointer[]) => create('Texture', out!)] })
  add('Context', {
    CopyResource: [
      47,
      [P, P],
      () => {
        bytesAt = koffi.alloc('uint8_t', screen.bytes.length)
        koffi.encode(bytesAt, 'uint8_t', screen.bytes, screen.bytes.length)
        return 0
      },
    ],
    Map: [
      14,
      [P, U, U, U, P],
      (...[, , , , , out]: Pointer[]) => {
        koffi.encode(out, P, bytesAt)
        return put(out!, { 8: screen.rowPitch })
      },
    ],
    Unmap: [15, [P, U], () => 0],
  })
  return screen
}
