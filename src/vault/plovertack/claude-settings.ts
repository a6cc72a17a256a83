import { lineFor } from './command-line.ts'
import { addToEventLists, type Entry, type EventLists, takeFromEventLists } from './event-lists.ts'
import type { Shell } from './harness.ts'
import { type HarnessEvent, type HarnessTraits, type HookOutcome, type HookTarget, timeoutFor } from './harness.ts'
import type { HarnessContext } from './harness-context.ts'
import { isObj, type JsonRecord, readJson } from './json-file.ts'
import { holds, type Marks, markOf } from './marks.ts'

/** What sets an agent's settings apart from those of Claude Code, whose layout they have. */
export type ClaudeWriter = {
  /** Where the lists of events lie: "hooks", or empty for the file's top level. */
  key?: string
  /** What a new file begins with. */
  top?: JsonRecord
  /** What the agent wants in each command entry besides. */
  extra?(event: HarnessEvent, context: HarnessContext, line: (shell: Shell) => string): JsonRecord
  /** The time-out as the agent counts it. */
  timeout?(seconds: number, event: HarnessEvent): number
}

export function claudeSettingsInstall(
  file: string,
  context: HarnessContext,
  target: HookTarget,
  harness: HarnessTraits,
  writer: ClaudeWriter = {},
): HookOutcome {
  const marks = { mark: markOf(target), urlMark: target.urlMark }
  return addToEventLists(file, harness, claudeLists(writer), marks, event =>
    groupFor(event, context, target, harness, writer),
  )
}

export function claudeSettingsRemove(
  file: string,
  marks: Marks,
  harness: { id: string; name: string },
  writer: ClaudeWriter = {},
): HookOutcome {
  return takeFromEventLists(file, harness, claudeLists(writer), marks)
}

/** Whether the JSON file holds an entry of ours. */
export function holdsMark(file: string, marks: Marks): boolean {
  const read = readJson(file)
  if (!read.ok) return false
  const text = JSON.stringify(read.json)
  return holds(text, marks.mark) || (!!marks.urlMark && text.includes(marks.urlMark))
}

function claudeLists(writer: ClaudeWriter): EventLists {
  return { key: writer.key ?? 'hooks', without: groupWithoutOurs, keepsPlace: true, top: writer.top }
}

function groupWithoutOurs(group: unknown, marks: Marks): unknown {
  if (!isObj(group) || !Array.isArray(group.hooks)) return group
  const theirs = group.hooks.filter(handler => !isOurs(handler, marks))
  if (theirs.length === group.hooks.length) return group
  return theirs.length ? { ...group, hooks: theirs } : undefined
}

function isOurs(handler: unknown, marks: Marks): boolean {
  if (!isObj(handler)) return false
  if (handler.type === 'http' && typeof handler.url === 'string' && handler.url.includes(marks.urlMark || marks.mark))
    return true
  return Object.values(handler).some(value => typeof value === 'string' && holds(value, marks.mark))
}

function groupFor(
  event: HarnessEvent,
  context: HarnessContext,
  target: HookTarget,
  harness: HarnessTraits,
  writer: ClaudeWriter,
): Entry | undefined {
  const seconds = timeoutFor(target, event)
  const timeout = writer.timeout?.(seconds, event) ?? seconds
  const url = harness.http && target.http?.(harness.id, event.theirs)
  if (url) return { entry: group(event, { type: 'http', url, timeout }), http: true }
  if (!target.command.length) return undefined
  const line = (shell: Shell) => lineFor(target, harness.id, event.theirs, context, shell)
  const command = line(harness.windowsShell)
  return { entry: group(event, { type: 'command', command, timeout, ...writer.extra?.(event, context, line) }) }
}

function group(event: HarnessEvent, handler: JsonRecord): JsonRecord {
  return { ...(event.matcher && { matcher: event.matcher }), hooks: [handler] }
}
