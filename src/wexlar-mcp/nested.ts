import { isRecord } from '../base/json-of.ts'
import type { JsonRecord } from '../vault/plovertack/json-file.ts'

/** The first with the second's members put into it, deep down; lists and plain values replace. */
export function deepMerge(a: JsonRecord, b: JsonRecord): JsonRecord {
  // Other people's files may have a key "__proto__", which stays a plain key this way.
  const merged = new Map(Object.entries(a))
  for (const [key, value] of Object.entries(b)) {
    const old = merged.get(key)
    merged.set(key, isRecord(value) ? deepMerge(isRecord(old) ? old : {}, value) : value)
  }
  return Object.fromEntries(merged)
}

export function getNestedValue(from: JsonRecord, dotted: string): unknown {
  let value: unknown = from
  for (const key of dotted.split('.')) value = isRecord(value) && Object.hasOwn(value, key) ? value[key] : undefined
  return value
}

/** Puts a value at the dotted key, with the objects that are missing on the way there. */
export function setNestedValue(into: JsonRecord, dotted: string, value: unknown): JsonRecord {
  const [key, ...rest] = dotted.split('.') as [string, ...string[]]
  const old = getNestedValue(into, key)
  const inner = rest.length ? setNestedValue(isRecord(old) ? old : {}, rest.join('.'), value) : value
  return Object.defineProperty(into, key, { value: inner, enumerable: true, writable: true, configurable: true })
}

/** Takes a name out of the map at the dotted key. False when it is not there. */
export function deleteNestedKey(from: JsonRecord, dotted: string, name: string): boolean {
  const map = getNestedValue(from, dotted)
  return isRecord(map) && Object.hasOwn(map, name) && delete map[name]
}
