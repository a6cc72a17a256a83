// Calls the methods of Windows' graphics objects. An object begins with the address of a table, and each method has its
// fixed place in there: first the three that every object has, then those of its interface in the published order.
import { createRequire } from 'node:module'
import { checkHResult, HResultError } from './hresult.ts'

/** The library that reaches functions outside JavaScript. */
export type Ffi = typeof import('koffi')
/** Only when it is needed: every start, on any system, would wait for it. */
export const loadKoffi = (): Ffi => createRequire(import.meta.url)('koffi')
export type Pointer = bigint

const QUERY_INTERFACE = 0
const RELEASE = 2
const POINTER_BYTES = 8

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
