import { isMap, isScalar, isSeq, type Pair, type YAMLMap } from 'yaml'
import { isRecord } from '../../base/json-of.ts'
import type { JsonRecord } from './json-file.ts'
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
} from './yaml-text.ts'

type YamlEntry = Record<string, string | number | boolean>
type Changed = { ok: true; text: string }
type Refused = { ok: false; error: string }

/** Takes the entries that pass the test out of the lists below a key. The rest of the text stays as it is. */
export function removeEntries(
  text: string,
  key: string,
  test: (entry: JsonRecord) => boolean,
): (Changed & { removed: number }) | Refused {
  let left = text
  const emptied = new Set<unknown>()
  let removed = 0
  for (;;) {
    const shape = shapeOf(left, key)
    if (!shape.ok) return shape
    const found = firstEntry(shape.lists, test)
    if (!found) break
    left = left.slice(0, lineStart(left, rangeOf(found.entry)[0])) + left.slice(lastLineEnd(left, found.entry))
    emptied.add(found.event)
    removed++
  }
  return removed ? { ok: true, text: endingAs(text, tidied(left, key, emptied)), removed } : { ok: true, text, removed }
}

/** Puts entries at the end of their events' lists below a key, with what is missing of those. */
export function addEntries(
  text: string,
  key: string,
  entries: { event: string; entry: YamlEntry }[],
): Changed | Refused {
  let more = text
  for (const { event, entry } of entries) {
    const shape = shapeOf(more, key)
    if (!shape.ok) return shape
    more = withEntry(more, key, shape, event, entry)
  }
  more = endingAs(text, more)
  const shape = shapeOf(more, key)
  if (shape.ok) return { ok: true, text: more }
  return { ok: false, error: `the entries could not be placed exactly (${shape.error}): left as it is` }
}

/** The key's own pair, and below it the mapping from events to their lists. */
type Shape = { ok: true; pair?: Pair; lists?: YAMLMap }

function shapeOf(text: string, key: string): Shape | Refused {
  const refused = (why: string): Refused => ({ ok: false, error: `${why}: left as it is` })
  const top = readYaml(text)
  if (top.fault === 'unreadable') return refused(`not YAML it can read (${top.message})`)
  if (top.fault) return refused('not a YAML mapping')
  if (top.map?.flow) return refused('a flow-style mapping')
  const pair = pairOf(top.map, key)
  if (!pair || isEmpty(pair.value, true)) return { ok: true, pair }
  const lists = pair.value
  if (!isMap(lists) || lists.flow) return refused(`\`${key}:\` is not a block mapping`)
  const odd = lists.items.find(({ value }) => !isEmpty(value) && !(isSeq(value) && !value.flow))
  if (odd) return refused(`\`${key}: ${isScalar(odd.key) ? String(odd.key.value) : '?'}\` is not a block list`)
  return { ok: true, pair, lists }
}

function firstEntry(lists: YAMLMap | undefined, test: (entry: JsonRecord) => boolean) {
  for (const { key, value } of lists?.items ?? []) {
    if (!isSeq(value)) continue
    const entry = value.items.find(item => {
      const plain = isMap(item) && item.range ? item.toJSON() : undefined
      return isRecord(plain) && test(plain)
    })
    if (entry) return { event: isScalar(key) ? key.value : undefined, entry }
  }
  return undefined
}

/** Takes away the events that our entries leave empty, and then the key, where nothing else stands on their lines. */
function tidied(text: string, key: string, emptied: Set<unknown>): string {
  for (;;) {
    const shape = shapeOf(text, key)
    if (!shape.ok) return text
    const event = shape.lists?.items.find(
      pair => isScalar(pair.key) && emptied.has(pair.key.value) && isEmpty(pair.value),
    )
    if (!event) return shape.pair && !shape.lists?.items.length ? closeKey(text, shape.pair) : text
    emptied.delete(isScalar(event.key) && event.key.value)
    text = closeKey(text, event)
  }
}

function withEntry(text: string, key: string, { pair, lists }: Shape, event: string, entry: YamlEntry): string {
  const eol = eolOf(text)
  const eventLines = (indent: number) => `${' '.repeat(indent)}${event}:${eol}${yamlLines([entry], indent + 2, eol)}`
  if (!pair) return putBehind(text, undefined, `${key}:${eol}${eventLines(2)}`)
  if (!lists) return putBelow(text, pair, eventLines(columnOf(text, pair.key) + 2))

  const item = pairOf(lists, event)
  const indent = columnOf(text, lists.items[0]!.key)
  const last = lists.items.at(-1)!
  if (!item) return putBehind(text, isEmpty(last.value) ? last.key : last.value, eventLines(indent))
  if (!isSeq(item.value) || !item.value.items.length) return putBelow(text, item, yamlLines([entry], indent + 2, eol))
  return putBehind(text, item.value.items.at(-1), yamlLines([entry], columnOf(text, item.value), eol))
}
