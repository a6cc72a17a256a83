import { isDeepStrictEqual } from 'node:util'
import { isMap, isSeq, type YAMLMap } from 'yaml'
import { isObj, type JsonRecord } from '../vault/plovertack/json-file.ts'
import {
  closeKey,
  columnOf,
  endingAs,
  eolOf,
  isEmpty,
  lastLineEnd,
  lineEnd,
  lineStart,
  openKey,
  pairOf,
  rangeOf,
  readYaml,
  yamlValue,
} from '../vault/plovertack/yaml-text.ts'
import { insert, rendered } from './yaml-config.ts'

/**
 * Puts an entry into a list of entries that each say their name, or takes it out when there is none to put. The other
 * lines stay. Nothing when the list is written in a way that lines cannot be told apart by.
 */
export function editYamlList(text: string, key: string, name: string, entry: JsonRecord | null): string | undefined {
  const edited = edit(text, key, name, entry)
  return edited !== undefined && holdsOnly(edited, text, key, name, entry) ? endingAs(text, edited) : undefined
}

/** The entries of such a list by their names. */
export function namedEntries(list: unknown[]): JsonRecord {
  const named = list.filter(
    (entry): entry is JsonRecord & { name: string } => isObj(entry) && typeof entry.name === 'string',
  )
  return Object.fromEntries(named.map(entry => [entry.name, entry]))
}

function edit(text: string, key: string, name: string, entry: JsonRecord | null): string | undefined {
  const top = readYaml(text)
  if (top.fault || top.map?.flow) return undefined
  const pair = pairOf(top.map, key)
  const eol = eolOf(text)
  const ended = text && !text.endsWith('\n') ? text + eol : text
  const lines = (indent: number) => (entry ? rendered([entry], indent, eol) : '')
  if (!pair) return entry ? `${ended}${key}:${eol}${lines(2)}` : text
  const list = pair.value
  if (isEmpty(list)) {
    if (!entry) return text
    const open = openKey(ended, pair)
    return insert(open, lineEnd(open, rangeOf(pair.key)[0]), lines(columnOf(text, pair.key) + 2))
  }
  if (!isSeq(list) || list.flow) return undefined

  const item = list.items.find((item): item is YAMLMap => isMap(item) && item.get('name') === name)
  const indent = columnOf(text, list)
  if (!item) return insert(ended, lastLineEnd(ended, list), lines(indent))
  const start = lineStart(text, rangeOf(item)[0])
  const without = ended.slice(0, start) + ended.slice(lastLineEnd(ended, item))
  if (entry) return insert(without, start, lines(indent))
  return list.items.length > 1 ? without : closeKey(without, pair)
}

/** Whether the new text says what the old one did, but for the entry. */
function holdsOnly(text: string, old: string, key: string, name: string, entry: JsonRecord | null): boolean {
  const others = (yaml: string) => {
    const value = yamlValue(yaml)
    const list = Array.isArray(value[key]) ? value[key] : []
    return { ...value, [key]: list.filter(item => !isObj(item) || item.name !== name) }
  }
  try {
    const list = yamlValue(text)[key]
    const isThere = Array.isArray(list) && Object.hasOwn(namedEntries(list), name)
    return isThere === (entry !== null) && isDeepStrictEqual(others(text), others(old))
  } catch {
    return false
  }
}
