// Calls the methods of Windows' graphics objects. An object begins with the address of a table, and each method has its
// fixed place in there: first the three that every object has, then those of its interface in the published order.
import { createRequire } from 'node:module'

const QUERY_INTERFACE = 0
const RELEASE = 2
const POINTER_BYTES = 8
export const DXGI_ERROR_NOT_FOUND = 0x887a0002
export const DXGI_ERROR_WAIT_TIMEOUT = 0x887a0027
/** The graphics device is gone, or what it showed: another one may work. */
export const DEVICE_LOST = [0x887a0005, 0x887a0006, 0x887a0007, 0x887a0026]

/** The library that reaches functions outside JavaScript. */
export type Ffi = typeof import('koffi')
/** Only when it is needed: every start, on any system, would wait for it. */
export const loadKoffi = (): Ffi => createRequire(import.meta.url)('koffi')
export type Pointer = bigint

let ffi: Ffi | undefined
const functions = new Map<string, (...values: unknown[]) => number>()
/** How methods are called, by the types of what they take. */
const prototypes = new Map<string, ReturnType<Ffi['proto']>>()

export function setFfi(loaded: Ffi | undefined): void {
  ffi = loaded
  functions.clear()
  prototypes.clear()
}

export function requireFfi(): Ffi {
  if (!ffi) throw new Error('hdr-capture: the foreign-function library is not initialised')
  return ffi
}

/** A function of one of Windows' libraries, by its declaration. */
export function entryPoint(library: string, declaration: string): (...values: unknown[]) => number {
  const bound = functions.get(declaration) ?? requireFfi().load(library).func(declaration)
  functions.set(declaration, bound)
  return bound
}

/** `takes` are the types of the arguments after the object itself. Answers the result code, if the method has one. */
export function callMethod(object: Pointer, slot: number, takes: string[], ...values: unknown[]): number {
  const { decode, call, proto } = requireFfi()
  const key = takes.join()
  const prototype = prototypes.get(key) ?? proto('__stdcall', 'int32_t', ['void *', ...takes])
  prototypes.set(key, prototype)
  const table = decode(object, 'void *')
  return call(decode(table, slot * POINTER_BYTES, 'void *'), prototype, object, ...values)
}

/** What a call leaves at the address it was given. Throws when it failed, or left nothing. */
export function received(context: string, call: (out: Buffer) => number): Pointer {
  const out = Buffer.alloc(POINTER_BYTES)
  checkHResult(call(out), context)
  const pointer = pointerIn(out)
  if (!pointer) throw new Error(`${context.replace(/^\w+::| \(.*/g, '')}: null output`)
  return pointer
}

export function pointerIn(bytes: Buffer): Pointer | null {
  return bytes.readBigUInt64LE() || null
}

/** The same object by another of its interfaces, to be released by itself. */
export function queryInterface(object: Pointer, id: string, label: string): Pointer {
  const context = `QueryInterface (${label})`
  const out = Buffer.alloc(POINTER_BYTES)
  checkHResult(callMethod(object, QUERY_INTERFACE, ['void *', 'void *'], guid(id), out), context)
  const pointer = pointerIn(out)
  if (!pointer) throw new HResultError(-1, `${context}: null output`)
  return pointer
}

/** The last one first. */
export function releaseAll(objects: (Pointer | null)[]): void {
  for (const object of objects.toReversed()) release(object)
}

function release(object: Pointer | null): void {
  try {
    if (object) callMethod(object, RELEASE, [])
  } catch {}
}

/** An identifier as it lies in memory: its first three groups are numbers, lowest byte first. */
export function guid(text: string): Buffer {
  const digits = text.replace(/[{}-]/g, '')
  if (!/^[\da-f]{32}$/i.test(digits)) throw new Error(`Invalid GUID: ${text}`)
  const bytes = Buffer.from(digits, 'hex')
  bytes.subarray(0, 4).reverse()
  bytes.subarray(4, 6).reverse()
  bytes.subarray(6, 8).reverse()
  return bytes
}

/** Throws for a code that stands for a failure. */
export function checkHResult(code: number, context: string): void {
  if (!succeeded(code)) throw new HResultError(code, context)
}

/** Whether this is the failure with that code, written as Windows' documentation does. */
export function isFailure(error: unknown, ...codes: number[]): boolean {
  return error instanceof HResultError && codes.includes(error.hresult >>> 0)
}

/** A call of a Windows interface failed. */
export class HResultError extends Error {
  override readonly name = 'HResultError'
  /** As it came: signed. */
  readonly hresult: number

  constructor(code: number, context: string) {
    super(`${context}: ${formatHResult(code)}`)
    this.hresult = code
  }
}

function succeeded(code: number): boolean {
  return code >= 0
}

function formatHResult(code: number): string {
  const hex = `0x${(code >>> 0).toString(16).toUpperCase().padStart(8, '0')}`
  const known = KNOWN[hex]
  return known ? `${known} (${hex})` : hex
}

const KNOWN: Record<string, string> = {
  '0x00000000': 'S_OK',
  '0x00000001': 'S_FALSE',
  '0x80004002': 'E_NOINTERFACE: no such interface supported',
  '0x80004005': 'E_FAIL: unspecified failure',
  '0x80070005': 'E_ACCESSDENIED: general access denied',
  '0x80070057': 'E_INVALIDARG: one or more arguments are invalid',
  '0x8007000E': 'E_OUTOFMEMORY: failed to allocate memory',
  '0x80070006': 'E_HANDLE: invalid handle',
  '0x887A0001': 'DXGI_ERROR_INVALID_CALL: the application provided invalid parameter data',
  '0x887A0002': 'DXGI_ERROR_NOT_FOUND: no matching output found',
  '0x887A0003': 'DXGI_ERROR_MORE_DATA: buffer was too small',
  '0x887A0004': 'DXGI_ERROR_UNSUPPORTED: unsupported combination of parameters',
  '0x887A0005': 'DXGI_ERROR_DEVICE_REMOVED: GPU device was removed',
  '0x887A0006': 'DXGI_ERROR_DEVICE_HUNG: GPU device stopped responding',
  '0x887A0007': 'DXGI_ERROR_DEVICE_RESET: GPU was reset',
  '0x887A000A': 'DXGI_ERROR_WAS_STILL_DRAWING: GPU busy, try again',
  '0x887A0028': 'DXGI_ERROR_SESSION_DISCONNECTED: remote session was disconnected',
  '0x887A0029': 'DXGI_ERROR_RESTRICT_TO_OUTPUT_STALE: restrict-to-output info is stale',
  '0x887A0023': 'DXGI_ERROR_REMOTE_CLIENT_DISCONNECTED: remote client was disconnected',
  '0x887A0024': 'DXGI_ERROR_REMOTE_OUTOFMEMORY: remote ran out of memory',
  '0x887A0026':
    'DXGI_ERROR_ACCESS_LOST: duplication surface access was lost (common: UAC prompt, mode change, fullscreen handoff)',
  '0x887A0027': 'DXGI_ERROR_WAIT_TIMEOUT: duplication wait timeout',
  '0x887A002B': 'DXGI_ERROR_ACCESS_DENIED: access to resource denied',
  '0x887A002C': 'DXGI_ERROR_NAME_ALREADY_EXISTS: name already exists',
  '0x887C0002': 'D3D11_ERROR_FILE_NOT_FOUND: file not found',
  '0x887C0001': 'D3D11_ERROR_TOO_MANY_UNIQUE_STATE_OBJECTS: out of unique state slots',
  '0x887C0003': 'D3D11_ERROR_TOO_MANY_UNIQUE_VIEW_OBJECTS: out of unique view slots',
  '0x887C0004':
    'D3D11_ERROR_DEFERRED_CONTEXT_MAP_WITHOUT_INITIAL_DISCARD: deferred context map without initial discard',
}
