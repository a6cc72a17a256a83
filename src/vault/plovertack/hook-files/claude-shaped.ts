/*
 * Builds the harness for agents whose settings hold a list of groups per event, each group with
 * handlers in its own `hooks`. Install and remove pass the rules of claudeLists to the shared
 * event-list helpers: groupFor makes the new group, groupWithoutOurs strips our handlers from
 * those present. Ours are known by the mark in their text or by the address of an http handler.
 * The install, remove and search functions are exported for agents that choose their file or key
 * themselves.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '../../../base/json-of.ts'
import type { HarnessContext, HookFile, HookWriter } from '../../../install/agents/agent.ts'
import { lineFor } from '../command-line.ts'
import {
  type Harness,
  type HarnessEvent,
  type HarnessTraits,
  type HookOutcome,
  type HookTarget,
  holds,
  holdsAddress,
  type Marks,
  markOf,
  type Shell,
  traitsOf,
} from '../harness.ts'
import { addToEventLists, type Entry, type EventLists, takeFromEventLists } from '../hook-lists.ts'
import { timeoutFor } from '../hook-time-limits.ts'
import { type JsonRecord, readJson } from '../json-file.ts'

/** An agent that keeps its hooks as Claude Code does. */
export function claudeShaped(id: string, { dir, fileName, present, writer }: HookFile): Harness {
  const traits = traitsOf(id)
  const file = (context: HarnessContext) => join(dir(context), fileName)
  return {
    ...traits,
    file,
    present: present ?? (context => existsSync(dir(context))),
    // The writer is spread last, so its members win over traits of the same name. Remove has to
    // get the same `key`, or it would search another place than install wrote to.
    install: (context, target) => claudeSettingsInstall(file(context), context, target, { ...traits, ...writer }),
    remove: (context, { mark, urlMark }) =>
      claudeSettingsRemove(file(context), mark, { ...traits, ...writer, urlMark }),
    installed: (context, { mark, urlMark }) => holdsMark(file(context), mark, urlMark),
    switchedOff: context => {
      const read = readJson(file(context))
      return read.ok && hooksOff(read.json)
    },
  }
}

/** Claude Code has a switch of its own, and Gemini CLI a record of them. */
function hooksOff({ disableAllHooks, hooksConfig }: JsonRecord): boolean {
  // Only a literal true or false counts here; a missing switch means that hooks are on.
  return disableAllHooks === true || (isRecord(hooksConfig) && hooksConfig.enabled === false)
}

type ClaudeOptions = Pick<HarnessTraits, 'id' | 'name' | 'windowsShell' | 'events' | 'http'> & HookWriter

export function claudeSettingsInstall(
  file: string,
  context: HarnessContext,
  target: HookTarget,
  options: ClaudeOptions,
): HookOutcome {
  const marks = { mark: markOf(target), urlMark: target.urlMark }
  return addToEventLists(file, options, claudeLists(options), marks, event => groupFor(event, context, target, options))
}

export function claudeSettingsRemove(
  file: string,
  mark: string,
  options: { id: string; name: string; key?: string; urlMark?: string },
): HookOutcome {
  return takeFromEventLists(file, options, claudeLists(options), { mark, urlMark: options.urlMark })
}

/** Whether the JSON file holds an entry of ours. */
export function holdsMark(file: string, mark: string, urlMark?: string): boolean {
  const read = readJson(file)
  if (!read.ok) return false
  // The whole file is searched, not just its hooks, so a mark in another setting counts too.
  const text = JSON.stringify(read.json)
  return holds(text, mark) || (!!urlMark && holdsAddress(text, urlMark))
}

/**
 * The default fills in only for an undefined key; a key that a caller passes stays as it is.
 */
function claudeLists({ key = 'hooks', top }: HookWriter): EventLists {
  return { key, without: groupWithoutOurs, keepsPlace: true, top }
}

/**
 * Undefined tells the caller to drop the group. With one handler of ours and one of theirs, the
 * group comes back as a copy with theirs alone; with ours alone it goes.
 */
function groupWithoutOurs(group: unknown, marks: Marks): unknown {
  if (!isRecord(group) || !Array.isArray(group.hooks)) return group
  const theirs = group.hooks.filter(handler => !isOurs(handler, marks))
  // Must precede the test for an empty list, or a stranger's group with no handlers would be
  // dropped as if we had emptied it.
  if (theirs.length === group.hooks.length) return group
  return theirs.length ? { ...group, hooks: theirs } : undefined
}

function isOurs(handler: unknown, marks: Marks): boolean {
  if (!isRecord(handler)) return false
  if (
    handler.type === 'http' &&
    typeof handler.url === 'string' &&
    holdsAddress(handler.url, marks.urlMark || marks.mark)
  )
    return true
  // Every text member is searched, not only `command`, since `extra` can add lines under other
  // names.
  return Object.values(handler).some(value => typeof value === 'string' && holds(value, marks.mark))
}

function groupFor(
  event: HarnessEvent,
  context: HarnessContext,
  target: HookTarget,
  { id, http, windowsShell, extra, timeoutUnit }: ClaudeOptions,
): Entry | undefined {
  // The limit is multiplied for agents that count in milliseconds: 5 becomes 5000.
  const timeout = timeoutFor(target, event) * (timeoutUnit === 'ms' ? 1000 : 1)
  // A url wins over a command when the agent takes http hooks and the target offers one for this
  // event. With neither a url nor a command there is no entry.
  const url = http && target.http?.(id, event.theirs)
  if (url) return { entry: group(event, { type: 'http', url, timeout }), http: true }
  if (!target.command.length) return undefined
  const line = (shell: Shell) => lineFor(target, id, event.theirs, context, shell)
  const command = line(windowsShell)
  // `extra` comes last and may replace the members before it. It gets `line` so that it can build
  // the same command for another shell.
  return { entry: group(event, { type: 'command', command, timeout, ...extra?.(event, context, line) }) }
}

function group(event: HarnessEvent, handler: JsonRecord): JsonRecord {
  return { ...(event.matcher && { matcher: event.matcher }), hooks: [handler] }
}
