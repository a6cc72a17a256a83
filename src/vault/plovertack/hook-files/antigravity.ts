/*
 * Keeps our hooks in one group of Antigravity's hooks.json, named after the mark. Install, remove
 * and the check for presence read the file afresh, look the group up by name and let isOurs look
 * at its content, as a name alone doesn't prove who wrote it. Groups of others are carried over,
 * and a file that can't be read is not written.
 */
import { existsSync } from 'node:fs'
import { dirname } from 'node:path'
import { dropEmptyFolders } from '../../../base/files-and-folders.ts'
import { isRecord } from '../../../base/json-of.ts'
import { type HarnessContext, inHome } from '../../../install/agents/agent.ts'
import { antigravityFolders } from '../../../install/agents/antigravity.ts'
import { lineFor } from '../command-line.ts'
import {
  type Harness,
  type HookTarget,
  holds,
  markName,
  markOf,
  NOTHING_OF_OURS,
  outcomeOf,
  traitsOf,
} from '../harness.ts'
import { timeoutFor } from '../hook-time-limits.ts'
import { type JsonRecord, readJson, same, writeJson } from '../json-file.ts'

const traits = traitsOf('antigravity')
const file = (context: HarnessContext) => inHome(context, '.gemini', 'config', 'hooks.json')

/** Antigravity reads named groups of hooks, one of which is ours. */
export const antigravity: Harness = {
  ...traits,
  file,
  present: context => antigravityFolders(context).some(existsSync),
  install: (context, target) => {
    const path = file(context)
    const name = markName(markOf(target))
    const read = readJson(path)
    if (!read.ok) return outcomeOf(traits, path, 'skipped', { note: read.error })
    // This has to come before the spread below, which would replace a stranger's group of the same
    // name.
    if (Object.hasOwn(read.json, name) && !isOurs(read.json[name], markOf(target))) {
      const note = `a group named "${name}" exists and is not ours: left as it is`
      return outcomeOf(traits, path, 'skipped', { note })
    }
    // Our group is replaced whole, not merged, so changes made by hand inside it don't last
    // through an install.
    const json = { ...read.json, [name]: group(context, target) }
    if (same(json, read.json)) return outcomeOf(traits, path, 'kept', { mode: 'command' })
    writeJson(path, json)
    return outcomeOf(traits, path, 'written', { mode: 'command' })
  },
  remove: (context, { mark }) => {
    const path = file(context)
    const name = markName(mark)
    const read = readJson(path)
    if (!read.ok) return outcomeOf(traits, path, 'skipped', { note: read.error })
    const { [name]: ours, ...rest } = read.json
    if (ours === undefined) return outcomeOf(traits, path, 'kept', NOTHING_OF_OURS)
    if (!isOurs(ours, mark)) {
      return outcomeOf(traits, path, 'skipped', { note: `the group named "${name}" is not ours: left as it is` })
    }
    writeJson(path, rest)
    dropEmptyFolders(inHome(context, '.gemini'), dirname(path))
    return outcomeOf(traits, path, 'removed')
  },
  installed: (context, { mark }) => {
    const read = readJson(file(context))
    // For an unreadable file this is false, which isRecord then turns down.
    const ours = read.ok && read.json[markName(mark)]
    return isRecord(ours) && isOurs(ours, mark)
  },
}

/**
 * Searches the group's JSON text, so the mark counts wherever it stands. Callers rule out a
 * missing group first, because JSON.stringify gives no text for undefined.
 */
function isOurs(group: unknown, mark: string): boolean {
  return holds(JSON.stringify(group), mark)
}

function group(context: HarnessContext, target: HookTarget): JsonRecord {
  const lists = traits.events.map(event => {
    const command = lineFor(target, traits.id, event.theirs, context, traits.windowsShell)
    const handler = { type: 'command', command, timeout: timeoutFor(target, event) }
    // Tool events take the handler one level deeper than the others: `[{ hooks: [handler] }]` for
    // a tool event, `[handler]` for a stop.
    return [event.theirs, [event.ours === 'tool' ? { hooks: [handler] } : handler]]
  })
  return { enabled: true, ...Object.fromEntries(lists) }
}
