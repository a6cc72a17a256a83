import { isRecord } from '../../base/json-of.ts'
import type { HookWriter } from '../../install/agents/agent.ts'
import type { HarnessContext } from '../../install/agents/config-folders.ts'
import { lineFor } from './command-line.ts'
import type { Shell } from './harness.ts'
import { type HarnessEvent, type HarnessTraits, type HookOutcome, type HookTarget, timeoutFor } from './harness.ts'
import { addToEventLists, type Entry, type EventLists, takeFromEventLists } from './hook-lists.ts'
import { type JsonRecord, readJson } from './json-file.ts'
import { holds, holdsAddress, type Marks, markOf } from './own-mark.ts'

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
  const text = JSON.stringify(read.json)
  return holds(text, mark) || (!!urlMark && holdsAddress(text, urlMark))
}

function claudeLists({ key = 'hooks', top }: HookWriter): EventLists {
  return { key, without: groupWithoutOurs, keepsPlace: true, top }
}

function groupWithoutOurs(group: unknown, marks: Marks): unknown {
  if (!isRecord(group) || !Array.isArray(group.hooks)) return group
  const theirs = group.hooks.filter(handler => !isOurs(handler, marks))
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
  return Object.values(handler).some(value => typeof value === 'string' && holds(value, marks.mark))
}

function groupFor(
  event: HarnessEvent,
  context: HarnessContext,
  target: HookTarget,
  { id, http, windowsShell, extra, timeoutUnit }: ClaudeOptions,
): Entry | undefined {
  const timeout = timeoutFor(target, event) * (timeoutUnit === 'ms' ? 1000 : 1)
  const url = http && target.http?.(id, event.theirs)
  if (url) return { entry: group(event, { type: 'http', url, timeout }), http: true }
  if (!target.command.length) return undefined
  const line = (shell: Shell) => lineFor(target, id, event.theirs, context, shell)
  const command = line(windowsShell)
  return { entry: group(event, { type: 'command', command, timeout, ...extra?.(event, context, line) }) }
}

function group(event: HarnessEvent, handler: JsonRecord): JsonRecord {
  return { ...(event.matcher && { matcher: event.matcher }), hooks: [handler] }
}
