import { isDeepStrictEqual } from 'node:util'
import { isMap, isSeq, stringify } from 'yaml'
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

/** Why a YAML file is not changed, as it is told of the file. */
export type YamlRefusal = { refused: string }

/** Puts an entry into a mapping of entries, or takes it out when there is none to put. The other lines stay. */
export function yamlEdit(
  text: string,
  key: string,
  name: string,
  entry: JsonRecord | null,
): { text: string } | YamlRefusal {
  const bom = text.startsWith('\uFEFF') ? '\uFEFF' : ''
  const body = text.slice(bom.length)
  const edited = edit(body, key, name, entry)
  if (typeof edited !== 'string') return edited
  if (!holdsOnly(edited, body, key, name, entry)) return notEdited(key, `entry ${name} has no place in it`)
  return { text: bom + endingAs(body, edited) }
}

/** Whether the new text says what the old one did, but for the entry. */
function holdsOnly(text: string, old: string, key: string, name: string, entry: JsonRecord | null): boolean {
  const split = (yaml: string) => {
    const value = yamlValue(yaml)
    const { [name]: ours, ...others } = isObj(value[key]) ? value[key] : {}
    return { ours, rest: { ...value, [key]: others } }
  }
  try {
    const now = split(text)
    return (now.ours !== undefined) === (entry !== null) && isDeepStrictEqual(now.rest, split(old).rest)
  } catch {
    return false
  }
}

function notEdited(key: string, why: string): YamlRefusal {
  return { refused: `YAML whose ${key}: ${why}, which this app does not edit` }
}

function edit(text: string, key: string, name: string, entry: JsonRecord | null): string | YamlRefusal {
  const refused = (why: string) => notEdited(key, why)
  const top = readYaml(text)
  if (top.fault === 'unreadable') return { refused: unreadable(top.message) }
  if (top.fault || top.map?.flow) return refused('file is not a mapping at its top')
  const pair = pairOf(top.map, key)
  const eol = eolOf(text)
  const ended = text && !text.endsWith('\n') ? text + eol : text
  if (!pair) return entry ? `${ended}${keyText(key)}:${eol}${rendered({ [name]: entry }, 2, eol)}` : text
  const map = pair.value
  if (isEmpty(map)) {
    if (!entry) return text
    const open = openKey(ended, pair)
    return insert(
      open,
      lineEnd(open, rangeOf(pair.key)[0]),
      rendered({ [name]: entry }, columnOf(text, pair.key) + 2, eol),
    )
  }
  if (isSeq(map)) return refused('is a list')
  if (!isMap(map) || map.flow) return refused('is written on one line')

  const indent = columnOf(text, map.items[0]!.key)
  const item = pairOf(map, name)
  if (!item) return entry ? insert(ended, lastLineEnd(ended, map), rendered({ [name]: entry }, indent, eol)) : text
  if (isMap(item.value) && item.value.flow) return refused(`entry ${name} is written on one line`)
  const start = lineStart(text, rangeOf(item.key)[0])
  const end = lastLineEnd(ended, isEmpty(item.value) ? item.key : item.value)
  const without = ended.slice(0, start) + ended.slice(end)
  if (entry) return insert(without, start, rendered({ [name]: entry }, indent, eol))
  return map.items.length > 1 ? without : closeKey(without, pair)
}

export function unreadable(message: string): string {
  return `YAML that does not read (${message.slice(0, 120)})`
}

/** A mapping or list as lines that stand so far from the left. */
export function rendered(value: object, indent: number, eol: string): string {
  const yaml = stringify(value, { lineWidth: 0, defaultStringType: 'QUOTE_DOUBLE', defaultKeyType: 'PLAIN' })
  return yaml
    .trimEnd()
    .split('\n')
    .map(line => ' '.repeat(indent) + line + eol)
    .join('')
}

function keyText(key: string): string {
  return /^[A-Za-z0-9_.-]+$/.test(key) ? key : JSON.stringify(key)
}

export function insert(text: string, at: number, lines: string): string {
  return text.slice(0, at) + lines + text.slice(at)
}
