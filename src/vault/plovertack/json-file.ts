import { isRecord } from '../../base/json-of.ts'
import { readText, removeFile, type WriteOptions, writeAtomic } from './agent-file.ts'
import { editJson } from './json-edit.ts'

export type JsonRecord = Record<string, unknown>
type ReadJson = { ok: true; json: JsonRecord; existed: boolean } | { ok: false; error: string }

/** Reads an agent's JSON file. One that is not plain JSON is for its owner alone to change. */
export function readJson(path: string): ReadJson {
  const text = readText(path)
  if (text === undefined) return { ok: true, json: {}, existed: false }
  const plain = text.replace(/^\uFEFF/, '')
  if (!plain.trim()) return { ok: true, json: {}, existed: true }
  try {
    const json: unknown = JSON.parse(plain)
    if (isRecord(json)) return { ok: true, json, existed: true }
    return { ok: false, error: 'not a JSON object: left as it is' }
  } catch {
    return { ok: false, error: 'not plain JSON (comments or trailing commas?): left as it is' }
  }
}

/** The blanks by which a file that we made is known again: it goes with the last of what we wrote into it. */
const MADE = '{    '

/** Writes the value into the file. What the file holds of it already keeps its place and layout. */
export function writeJson(path: string, value: JsonRecord, options: WriteOptions = {}): void {
  const old = readJson(path)
  const isNew = old.ok && !old.existed
  const text = isNew ? `${MADE}${JSON.stringify(value, null, 2).slice(1)}\n` : editJson(readText(path) ?? '', value)
  if (text.trim() === `${MADE}}`) removeFile(path)
  else writeAtomic(path, text, options)
}

export function isMadeByUs(path: string): boolean {
  return readText(path)?.startsWith(`${MADE}\n`) ?? false
}

/** Whether both have the same members in the same order. */
export function same(a: unknown, b: unknown): boolean {
  return JSON.stringify(a) === JSON.stringify(b)
}
