import { isDeepStrictEqual } from 'node:util'
import { isMap, isSeq, type Pair, type YAMLMap, type YAMLSeq } from 'yaml'
import { isRecord } from '../base/json-of.ts'
import type { JsonRecord } from '../vault/plovertack/json-file.ts'
import {
  closeKey,
  columnOf,
  endingAs,
  eolOf,
  isEmpty,
  lastLineEnd,
  lineStart,
  pairOf,
  putBehind,
  putBelow,
  rangeOf,
  readYaml,
  yamlLines,
  yamlValue,
} from '../vault/plovertack/yaml-text.ts'

/** Entries below a key: in a mapping by their names, or in a list in which each says its name. */
type EntriesPlace = { key: string; name: string; isList: boolean }

/** Puts an entry there, or takes it out when there is none to put. The other lines stay. */
export function editYaml(
  text: string,
  place: EntriesPlace,
  entry: JsonRecord | null,
): { text: string } | { refused: string } {
  const bom = text.startsWith('\uFEFF') ? '\uFEFF' : ''
  const body = text.slice(bom.length)
  const edited = edit(body, place, entry)
  if (typeof edited !== 'string') return edited
  if (!holdsOnly(edited, body, place, entry)) return notEdited(place, `entry ${place.name} has no place in it`)
  return { text: bom + endingAs(body, edited) }
}

/** The entries of a list by their names. */
export function namedEntries(list: unknown[]): JsonRecord {
  return Object.fromEntries(
    list.flatMap(one => (isRecord(one) && typeof one.name === 'string' ? [[one.name, one]] : [])),
  )
}

/** Whether the new text says what the old one did, but for the entry. */
function holdsOnly(text: string, old: string, { key, name }: EntriesPlace, entry: JsonRecord | null): boolean {
  const split = (yaml: string) => {
    const value = yamlValue(yaml)
    const entries = Array.isArray(value[key])
      ? value[key].map(item => [isRecord(item) ? item.name : undefined, item])
      : Object.entries(isRecord(value[key]) ? value[key] : {})
    const others = entries.filter(([called]) => called !== name)
    return { isThere: others.length < entries.length, rest: { ...value, [key]: others } }
  }
  try {
    const now = split(text)
    return now.isThere === (entry !== null) && isDeepStrictEqual(now.rest, split(old).rest)
  } catch {
    return false
  }
}

function notEdited({ key }: EntriesPlace, why: string): { refused: string } {
  return { refused: `YAML whose ${key}: ${why}, which this app does not edit` }
}

function edit(text: string, place: EntriesPlace, entry: JsonRecord | null): string | { refused: string } {
  const { key, name, isList } = place
  const top = readYaml(text)
  if (top.fault === 'unreadable') return { refused: unreadable(top.message) }
  if (top.fault || top.map?.flow) return notEdited(place, 'file is not a mapping at its top')
  const pair = pairOf(top.map, key)
  const eol = eolOf(text)
  const lines = (indent: number) => (entry ? yamlLines(isList ? [entry] : { [name]: entry }, indent, eol) : '')
  if (!pair) return entry ? putBehind(text, undefined, `${keyText(key)}:${eol}${lines(2)}`) : text
  const entries = pair.value as YAMLMap | YAMLSeq | null
  if (!entries || isEmpty(entries)) {
    return entry ? putBelow(text, pair, lines(columnOf(text, pair.key) + 2)) : text
  }
  if (!(isList ? isSeq(entries) : isMap(entries)) || entries.flow)
    return notEdited(
      place,
      isList ? 'is no plain list of servers' : isSeq(entries) ? 'is a list' : 'is written on one line',
    )

  const indent = columnOf(text, isMap(entries) ? entries.items[0]!.key : entries)
  const [first, last] = isMap(entries) ? endsOf(pairOf(entries, name)) : [itemNamed(entries.items, name)]
  if (!first) return putBehind(text, entries, lines(indent))
  if (isMap(last) && last.flow) return notEdited(place, `entry ${name} is written on one line`)
  const start = lineStart(text, rangeOf(first)[0])
  const edited = text.slice(0, start) + lines(indent) + text.slice(lastLineEnd(text, last ?? first))
  return entry || entries.items.length > 1 ? edited : closeKey(edited, pair)
}

function endsOf(pair: Pair | undefined): unknown[] {
  return pair ? [pair.key, isEmpty(pair.value) ? pair.key : pair.value] : []
}

function itemNamed(items: unknown[], name: string): YAMLMap | undefined {
  return items.find((item): item is YAMLMap => isMap(item) && item.get('name') === name)
}

export function unreadable(message: string): string {
  return `YAML that does not read (${message.slice(0, 120)})`
}

function keyText(key: string): string {
  return /^[A-Za-z0-9_.-]+$/.test(key) ? key : JSON.stringify(key)
}
