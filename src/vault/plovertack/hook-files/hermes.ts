import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isMap, isScalar, isSeq, type Pair, type YAMLMap } from 'yaml'
import { isRecord } from '../../../base/json-of.ts'
import { type HarnessContext, homeOr, localAppData } from '../../../install/agents/agent.ts'
import { readText, removeFile, writeAtomic } from '../agent-file.ts'
import { lineFor } from '../command-line.ts'
import { type Approval, type Harness, holds, markOf, NOTHING_OF_OURS, outcomeOf, traitsOf } from '../harness.ts'
import { timeoutFor } from '../hook-time-limits.ts'
import type { JsonRecord } from '../json-file.ts'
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
} from '../yaml-text.ts'

const traits = traitsOf('hermes')
const file = (context: HarnessContext) => join(dir(context), 'config.yaml')

/** With what a file begins that we made: it goes with our hooks. */
const MADE = '\n'

const APPROVE =
  'Hermes asks you to approve each hook the first time you run `hermes chat`; the gateway runs them only after that'

/** Hermes Agent reads its hooks from the configuration that the person writes, comments and all. */
export const hermes: Harness = {
  ...traits,
  file,
  present: context => existsSync(dir(context)),
  install: (context, target) => {
    const path = file(context)
    const text = readText(path)
    const without = removeEntries(text ?? MADE, 'hooks', isOurs(markOf(target)))
    if (!without.ok) return outcomeOf(traits, path, 'skipped', { note: without.error })
    const entries = traits.events.map(event => {
      const command = lineFor(target, traits.id, event.theirs, context, traits.windowsShell)
      return { event: event.theirs, entry: { command, timeout: timeoutFor(target, event) } }
    })
    const added = addEntries(without.text, 'hooks', entries)
    if (!added.ok) return outcomeOf(traits, path, 'skipped', { note: added.error })
    const kept = added.text === text
    if (!kept) writeAtomic(path, added.text)
    return outcomeOf(traits, path, kept ? 'kept' : 'written', { mode: 'command', note: APPROVE })
  },
  remove: (context, { mark }) => {
    const path = file(context)
    const without = removeEntries(readText(path) ?? '', 'hooks', isOurs(mark))
    if (!without.ok) return outcomeOf(traits, path, 'skipped', { note: without.error })
    if (!without.removed) return outcomeOf(traits, path, 'kept', NOTHING_OF_OURS)
    if (without.text === MADE) removeFile(path)
    else writeAtomic(path, without.text)
    return outcomeOf(traits, path, 'removed')
  },
  installed: (context, { mark }) => {
    try {
      return holds(JSON.stringify(hooksIn(context)), mark)
    } catch {
      return false
    }
  },
  approval: (context, { mark }) => hermesApproval(context, mark),
}

function dir(context: HarnessContext): string {
  const windows = context.platform === 'win32' && !context.env.HERMES_HOME
  const home = windows ? join(localAppData(context), 'hermes') : homeOr(context, 'HERMES_HOME', '.hermes')
  return home + (context.env.HERMES_DATA_DIR_SUFFIX ?? '')
}

function isOurs(mark: string): (entry: JsonRecord) => boolean {
  return ({ command }) => typeof command === 'string' && holds(command, mark)
}

function hooksIn(context: HarnessContext): JsonRecord {
  const { hooks } = yamlValue(readText(file(context)) ?? '')
  return isRecord(hooks) ? hooks : {}
}

/** Hermes notes each hook that the person has let it run beside its configuration. */
function hermesApproval(context: HarnessContext, mark: string): Approval {
  try {
    const ours = Object.entries(hooksIn(context)).flatMap(([event, list]) =>
      (Array.isArray(list) ? list : [])
        .filter(entry => isRecord(entry) && isOurs(mark)(entry))
        .map(({ command }: JsonRecord) => ({ event, command })),
    )
    const { approvals } = JSON.parse(readText(join(dir(context), 'shell-hooks-allowlist.json')) ?? '') as {
      approvals: JsonRecord[]
    }
    const approved = ours.every(({ event, command }) =>
      approvals.some(approval => approval.event === event && approval.command === command),
    )
    return ours.length && approved ? 'approved' : 'pending'
  } catch {
    return 'pending'
  }
}

type YamlEntry = Record<string, string | number | boolean>
type Changed = { ok: true; text: string }
type Refused = { ok: false; error: string }

/** Takes the entries that pass the test out of the lists below a key. The rest of the text stays as it is. */
function removeEntries(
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
function addEntries(text: string, key: string, entries: { event: string; entry: YamlEntry }[]): Changed | Refused {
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
