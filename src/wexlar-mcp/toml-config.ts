import { isDeepStrictEqual } from 'node:util'
import { parse } from 'smol-toml'
import { isRecord } from '../base/json-of.ts'
import type { JsonRecord } from '../vault/plovertack/json-file.ts'
import { endingAs, eolOf } from '../vault/plovertack/yaml-text.ts'
import { getNestedValue, setNestedValue } from './nested.ts'

/** Throws when the text is not TOML. */
export function parseToml(text: string): JsonRecord {
  return parse(text.replace(/^\uFEFF/, ''), { integersAsBigInt: 'asNeeded' })
}

/**
 * Puts an entry into a table of tables as the last table of the text, or takes it out when there is none to put. The
 * other lines stay as they are. Nothing when the entry is written in a way that lines cannot be told apart by.
 */
export function editToml(text: string, key: string, name: string, entry: JsonRecord | null): string | undefined {
  const old = parseToml(text)
  const map = getNestedValue(old, key)
  if (entry && isRecord(map) && isDeepStrictEqual(plain(map[name]), plain(entry))) return text
  const stands = isRecord(map) && Object.hasOwn(map, name)
  const without = stands ? withoutTable(text, [...key.split('.'), name]) : text
  const result = entry ? withTable(without, `${key}.${keyText(name)}`, entry) : without
  const rest = Object.entries(isRecord(map) ? map : {}).filter(([other]) => other !== name)
  const wanted = Object.fromEntries(entry ? [...rest, [name, entry]] : rest)
  return holdsOnly(result, old, key, wanted) ? result : undefined
}

function withTable(text: string, header: string, entry: JsonRecord): string {
  const eol = eolOf(text)
  const table = tableLines(header, entry).join(eol) + eol
  if (!text) return table
  return endingAs(text, `${text.endsWith('\n') ? text : text + eol}${eol}${table}`)
}

function tableLines(header: string, table: JsonRecord): string[] {
  const members = Object.entries(table)
  return [
    `[${header}]`,
    ...members
      .filter(([, value]) => !isRecord(value))
      .map(([key, value]) => `${keyText(key)} = ${JSON.stringify(value)}`),
    ...members.flatMap(([key, value]) =>
      isRecord(value) ? ['', ...tableLines(`${header}.${keyText(key)}`, value)] : [],
    ),
  ]
}

function keyText(key: string): string {
  return /^[A-Za-z0-9_-]+$/.test(key) ? key : JSON.stringify(key)
}

/** Drops a table with those inside it. Comments among its lines may be the person's, and stay. */
function withoutTable(text: string, path: string[]): string {
  const kept: string[] = []
  let inside = false
  let dropped = false
  let before = ''
  for (const line of text.split(/(?<=\n)/)) {
    const header = headerPath(line)
    const opensOurs = header !== undefined && path.every((key, at) => header[at] === key)
    // A line in a long text or list may look like a header, but what stands before it is no whole TOML.
    if (header && opensOurs !== inside && isToml(before)) inside = opensOurs
    before += line
    if (inside && !/^\s*#/.test(line)) dropped = true
    else kept.push(line)
  }
  if (!dropped) return text
  // The blank line before the last table came with it.
  if (inside && kept.at(-1)?.trim() === '') kept.pop()
  return endingAs(text, kept.join(''))
}

/** The keys of a line that opens a table, or of one that opens an element of a list of tables. */
function headerPath(line: string): string[] | undefined {
  if (!/^\s*\[/.test(line)) return undefined
  try {
    const path: string[] = []
    let node: unknown = parse(line)
    while (isRecord(node) && Object.keys(node).length) {
      path.push(Object.keys(node)[0]!)
      node = Object.values(node)[0]
    }
    return path
  } catch {
    return undefined
  }
}

function isToml(text: string): boolean {
  try {
    parseToml(text)
    return true
  } catch {
    return false
  }
}

/** Whether the new text says what the old one did, but for the map at the key. */
function holdsOnly(text: string, old: JsonRecord, key: string, map: JsonRecord): boolean {
  try {
    const now = parseToml(text)
    const same = (a: JsonRecord, b: JsonRecord) => isDeepStrictEqual(plain(a), plain(b))
    const changed = getNestedValue(now, key) ?? {}
    return isRecord(changed) && same(changed, map) && same(setNestedValue(now, key, 0), setNestedValue(old, key, 0))
  } catch {
    return false
  }
}

/** The parser's own kinds of value as plain ones, which compare by what they say. */
function plain(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(plain)
  if (!isRecord(value) || value instanceof Date) return typeof value === 'object' ? String(value) : value
  return Object.fromEntries(Object.entries(value).map(([key, inner]) => [key, plain(inner)]))
}
