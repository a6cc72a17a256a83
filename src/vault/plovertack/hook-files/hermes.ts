import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '../../../base/json-of.ts'
import { type HarnessContext, homeOr, localAppData } from '../../../install/agents/config-folders.ts'
import { readText, removeFile, writeAtomic } from '../agent-file.ts'
import { lineFor } from '../command-line.ts'
import { type Approval, type Harness, NOTHING_OF_OURS, outcomeOf, timeoutFor } from '../harness.ts'
import { traitsOf } from '../harness-traits.ts'
import type { JsonRecord } from '../json-file.ts'
import { holds, markOf } from '../own-mark.ts'
import { addEntries, removeEntries } from '../yaml-hooks.ts'
import { yamlValue } from '../yaml-text.ts'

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
