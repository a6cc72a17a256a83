import { isRecord } from '../../base/json-of.ts'
import { closeToOthers, readText } from './agent-file.ts'
import {
  type HarnessEvent,
  type HarnessTraits,
  type HookOutcome,
  type Marks,
  NOTHING_OF_OURS,
  outcomeOf,
} from './harness.ts'
import { isMadeByUs, type JsonRecord, readJson, same, stoodEmpty, writeJson } from './json-file.ts'

/** A JSON file that holds a list of hooks for each event, the person's and ours side by side. */
export type EventLists = {
  /** The member that holds the lists; empty when the file's top level does. */
  key: string
  /** What stays of a list's element when our hooks are taken out of it; nothing when it held only those. */
  without(element: unknown, marks: Marks): unknown
  /** Whether an entry written again goes where it stood, or to the end. */
  keepsPlace: boolean
  /** What a new file begins with. */
  top?: JsonRecord
}

/** Our entry for an event; `http` when the agent calls an address for it, which holds a key. */
export type Entry = { entry: JsonRecord; http?: boolean }

type Events = Record<string, unknown>

export function addToEventLists(
  file: string,
  harness: Pick<HarnessTraits, 'id' | 'name' | 'events'>,
  lists: EventLists,
  marks: Marks,
  entryFor: (event: HarnessEvent) => Entry | undefined,
): HookOutcome {
  const read = readJson(file)
  if (!read.ok) return outcomeOf(harness, file, 'skipped', { note: read.error })
  const fault = shapeFault(read.json, lists.key, harness.events)
  if (fault) return outcomeOf(harness, file, 'skipped', { note: fault })

  const before = eventsOf(read.json, lists.key) ?? {}
  const events = new Map(Object.entries(before).map(([event, list]) => [event, withoutOurs(list, lists, marks)]))
  let http = false
  for (const event of harness.events) {
    const ours = entryFor(event)
    if (!ours) continue
    http ||= ours.http ?? false
    const list = (events.get(event.theirs) ?? []) as unknown[]
    const stood = lists.keepsPlace ? placeOfOurs(before[event.theirs], lists, marks) : -1
    events.set(event.theirs, list.toSpliced(stood < 0 ? list.length : stood, 0, ours.entry))
  }
  const after = Object.fromEntries([...events].filter(([event, list]) => !emptied(before[event], list)))
  const json = lists.key ? { ...(read.existed ? {} : lists.top), ...read.json, [lists.key]: after } : after
  const mode = http ? 'http' : 'command'
  if (!same(json, read.json)) {
    writeJson(file, json, { ownerOnly: http })
    return outcomeOf(harness, file, 'written', { mode })
  }
  if (http) closeToOthers(file)
  return outcomeOf(harness, file, 'kept', { mode })
}

export function takeFromEventLists(
  file: string,
  harness: { id: string; name: string },
  lists: EventLists,
  marks: Marks,
): HookOutcome {
  const read = readJson(file)
  if (!read.ok) return outcomeOf(harness, file, 'skipped', { note: read.error })
  const before = eventsOf(read.json, lists.key)
  if (!before) return outcomeOf(harness, file, 'kept', NOTHING_OF_OURS)

  const text = readText(file) ?? ''
  const path = lists.key ? [lists.key] : []
  const kept = Object.entries(before)
    .map(([event, list]) => ({ event, list, left: withoutOurs(list, lists, marks) }))
    .filter(({ event, list, left }) => !emptied(list, left) || stoodEmpty(text, [...path, event]))
  const after = Object.fromEntries(kept.map(({ event, left }) => [event, left]))
  if (same(after, before)) return outcomeOf(harness, file, 'kept', NOTHING_OF_OURS)

  const json: JsonRecord = lists.key ? { ...read.json, [lists.key]: after } : after
  if (lists.key && !kept.length && !stoodEmpty(text, path)) delete json[lists.key]
  writeJson(file, isMadeByUs(file) && same(json, lists.top) ? {} : json)
  return outcomeOf(harness, file, 'removed')
}

function shapeFault(json: JsonRecord, key: string, events: readonly HarnessEvent[]): string | undefined {
  const lists = eventsOf(json, key)
  if (!lists) return key in json ? `\`${key}\` is not an object: left as it is` : undefined
  const odd = events.find(({ theirs }) => Object.hasOwn(lists, theirs) && !Array.isArray(lists[theirs]))
  return odd && `\`${odd.theirs}\` is not a list: left as it is`
}

function eventsOf(json: JsonRecord, key: string): Events | undefined {
  const events = key ? json[key] : json
  return isRecord(events) ? events : undefined
}

function withoutOurs(list: unknown, lists: EventLists, marks: Marks): unknown {
  if (!Array.isArray(list)) return list
  return list.map(element => lists.without(element, marks)).filter(element => element !== undefined)
}

function placeOfOurs(list: unknown, lists: EventLists, marks: Marks): number {
  return Array.isArray(list) ? list.findIndex(element => lists.without(element, marks) !== element) : -1
}

/** An event that only we had hooked goes with our hooks; a list that the person left empty stays. */
function emptied(before: unknown, after: unknown): boolean {
  return Array.isArray(before) && before.length > 0 && Array.isArray(after) && after.length === 0
}
