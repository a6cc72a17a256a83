/*
 * Merges one entry per event into Cursor's hooks.json, which may hold entries of others, and takes
 * ours out by the mark. The harness methods work out the path and pass it to cursorInstall and
 * cursorRemove, which share `lists`.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '../../../base/json-of.ts'
import { type HarnessContext, homeOr } from '../../../install/agents/agent.ts'
import { lineFor } from '../command-line.ts'
import {
  type Harness,
  type HarnessTraits,
  type HookOutcome,
  type HookTarget,
  holds,
  markOf,
  traitsOf,
} from '../harness.ts'
import { addToEventLists, type EventLists, takeFromEventLists } from '../hook-lists.ts'
import { timeoutFor } from '../hook-time-limits.ts'
import { holdsMark } from './claude-shaped.ts'

const traits = traitsOf('cursor')
const dir = (context: HarnessContext) => homeOr(context, 'CURSOR_CONFIG_DIR', '.cursor')
const file = (context: HarnessContext) => join(dir(context), 'hooks.json')

const lists: EventLists = {
  key: 'hooks',
  top: { version: 1 },
  keepsPlace: false,
  // Judges one entry of an event's list: undefined drops it, and the entry itself keeps it. Values
  // that are no object, or whose command is no text, are kept.
  without: (entry, { mark }) =>
    isRecord(entry) && typeof entry.command === 'string' && holds(entry.command, mark) ? undefined : entry,
}

type CursorOptions = Pick<HarnessTraits, 'id' | 'name' | 'windowsShell' | 'events'>

export const cursor: Harness = {
  ...traits,
  file,
  present: context => existsSync(dir(context)),
  install: (context, target) => cursorInstall(file(context), context, target, traits),
  remove: (context, { mark }) => cursorRemove(file(context), mark, traits),
  // This search covers the whole file, while `lists` looks only at the `command` of an entry.
  installed: (context, { mark }) => holdsMark(file(context), mark),
}

function cursorInstall(file: string, context: HarnessContext, target: HookTarget, options: CursorOptions): HookOutcome {
  return addToEventLists(file, options, lists, { mark: markOf(target) }, event => {
    const command = lineFor(target, options.id, event.theirs, context, options.windowsShell)
    // The entry is flat, with no inner list of handlers, so `lists` can test the command on the
    // entry itself.
    return { entry: { command, timeout: timeoutFor(target, event) } }
  })
}

function cursorRemove(file: string, mark: string, harness: { id: string; name: string }): HookOutcome {
  return takeFromEventLists(file, harness, lists, { mark })
}
