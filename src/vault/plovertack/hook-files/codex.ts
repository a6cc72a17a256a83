/*
 * Extends the Claude-shaped harness with what Codex keeps in config.toml: an old notify line, the
 * switch for hooks and the digests of trusted ones. Install and remove also clear the notify line.
 * For approval, the digests of our handlers are computed from the hooks file and sought in the
 * text of config.toml, so trustDigest has to hash the very same bytes as Codex.
 */
import { createHash } from 'node:crypto'
import { join } from 'node:path'
import { isRecord } from '../../../base/json-of.ts'
import type { HarnessContext } from '../../../install/agents/agent.ts'
import { codex as agent } from '../../../install/agents/codex.ts'
import { readText, writeAtomic } from '../agent-file.ts'
import { type Approval, type Harness, holds, markOf } from '../harness.ts'
import type { JsonRecord } from '../json-file.ts'
import { claudeShaped } from './claude-shaped.ts'

const { dir } = agent.hookFile
const shaped = claudeShaped(agent.id, agent.hookFile)

const NOTIFY_REMOVED = 'our old notify line removed from config.toml'

export const codex: Harness = {
  ...shaped,
  install: (context, target) => {
    // Where that file can't be read, nothing is written.
    const hadNotify = dropOurNotify(context, markOf(target))
    const outcome = shaped.install(context, target)
    if (!hadNotify) return outcome
    // The outcome keeps its own word, even `kept`; the cleared line shows only in the note, after
    // any note already there.
    return { ...outcome, note: outcome.note ? `${outcome.note}; ${NOTIFY_REMOVED}` : NOTIFY_REMOVED }
  },
  remove: (context, marks) => {
    const outcome = shaped.remove(context, marks)
    // dropOurNotify stands first because it does work: behind the other test it would be skipped
    // whenever the hooks were removed, and the old line would stay.
    if (!dropOurNotify(context, marks.mark) || outcome.outcome === 'removed') return outcome
    return { ...outcome, outcome: 'removed', note: NOTIFY_REMOVED }
  },
  switchedOff: context => {
    const settings = readText(join(dir(context), 'config.toml')) ?? ''
    // Matches a line such as `hooks = false` or `features.codex_hooks = false`, whatever table it
    // stands in. A line that is commented out doesn't match.
    return /^\s*(features\.)?(codex_)?hooks\s*=\s*false\b/m.test(settings)
  },
  approval: (context, { mark }) => codexApproval(context, mark),
}

/** Before Codex had hooks, one line of its configuration ran a program at each turn's end. */
function dropOurNotify(context: HarnessContext, mark: string): boolean {
  const file = join(dir(context), 'config.toml')
  // Splitting behind each newline keeps it with its line, so joining the rest gives back the other
  // lines unchanged.
  const lines = readText(file)?.split(/(?<=\n)/) ?? []
  // Both tests are needed: a notify line without the mark belongs to the person and stays.
  const ours = lines.findIndex(line => /^\s*notify\s*=/.test(line) && holds(line, mark))
  if (ours < 0) return false
  writeAtomic(file, lines.toSpliced(ours, 1).join(''))
  return true
}

/** Codex runs a hook only once the person trusts it, and notes that as a digest in its configuration. */
function codexApproval(context: HarnessContext, mark: string): Approval {
  try {
    const { hooks } = JSON.parse(readText(shaped.file(context, mark)) ?? '') as { hooks: JsonRecord }
    const trusted = readText(join(dir(context), 'config.toml')) ?? ''
    const digests = Object.entries(hooks).flatMap(([event, groups]) => ourDigests(event, groups, mark))
    // One missing digest is enough for `pending`. So is a hooks file that doesn't parse or has no
    // `hooks`, through the catch below.
    return digests.every(digest => trusted.includes(digest)) ? 'approved' : 'pending'
  } catch {
    return 'pending'
  }
}

function ourDigests(event: string, groups: unknown, mark: string): string[] {
  if (!Array.isArray(groups)) return []
  // The matcher stands on the group but is part of the digest, so it goes along with each handler.
  return groups
    .filter(isRecord)
    .flatMap(({ matcher, hooks }) =>
      (Array.isArray(hooks) ? hooks : [])
        .filter(handler => isRecord(handler) && holds(JSON.stringify(handler), mark))
        .map(handler => trustDigest(event, handler, matcher)),
    )
}

/** What Codex trusts is the handler as it reads it, with its event, all defaults written out. */
export function trustDigest(event: string, handler: JsonRecord, matcher?: unknown): string {
  const { commandWindows: _, ...read } = handler
  // Puts a low line between a small and a capital letter: PostToolUse becomes post_tool_use.
  const name = event.replace(/(?<=[a-z])(?=[A-Z])/g, '_').toLowerCase()
  // The default for `async` comes before the handler's own members, so a value set there wins. An
  // undefined matcher is left out, as it would change the digest.
  const trusted = { event_name: name, ...(matcher !== undefined && { matcher }), hooks: [{ async: false, ...read }] }
  return `sha256:${createHash('sha256').update(canonical(trusted)).digest('hex')}`
}

/** JSON without blanks, members sorted by name. */
function canonical(value: unknown): string {
  // Arrays keep their order and only members are sorted, so the order in which a handler was
  // written doesn't change its digest.
  if (Array.isArray(value)) return `[${value.map(canonical).join(',')}]`
  if (!isRecord(value)) return JSON.stringify(value)
  const members = Object.keys(value).sort()
  return `{${members.map(name => `${JSON.stringify(name)}:${canonical(value[name])}`).join(',')}}`
}
