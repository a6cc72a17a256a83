import { messageOf } from '../../base/texts.ts'
import { defaultContext, type HarnessContext } from '../../install/agents/agent.ts'
import { HOOKED_AGENTS } from '../../install/agents/agents.ts'
import { editAgentFiles } from './agent-file.ts'
import {
  type Approval,
  checkMark,
  type Harness,
  type HookOutcome,
  type HookTarget,
  type Marks,
  markOf,
  outcomeOf,
} from './harness.ts'
import { antigravity } from './hook-files/antigravity.ts'
import { claudeShaped } from './hook-files/claude-shaped.ts'
import { codex } from './hook-files/codex.ts'
import { copilot } from './hook-files/copilot.ts'
import { cursor } from './hook-files/cursor.ts'
import { factory } from './hook-files/factory.ts'
import { goose } from './hook-files/goose.ts'
import { hermes } from './hook-files/hermes.ts'
import { kiro } from './hook-files/kiro.ts'
import { kilo, opencode } from './hook-files/plugin-module.ts'

/** The agents whose hooks have another form than those of Claude Code. */
const OWN_FORMS = [codex, copilot, cursor, antigravity, opencode, hermes, factory, kiro, kilo, goose]

/** Every agent that takes our hooks, in the order in which operations visit them. */
export const HARNESSES: readonly Harness[] = HOOKED_AGENTS.flatMap(({ id, hookFile }) => {
  const own = OWN_FORMS.find(harness => harness.id === id)
  return own ?? (hookFile ? claudeShaped(id, hookFile) : [])
})

export function harnessById(id: string): Harness | undefined {
  return HARNESSES.find(harness => harness.id === id)
}

export type HookStatus = {
  harness: string
  name: string
  file: string
  /** Whether the agent is on this machine. */
  present: boolean
  /** Whether its configuration holds our hooks. */
  installed: boolean
  /** The agent's settings keep it from running any hook. */
  switchedOff?: true
  approval?: Approval
}

/** Only these agents, by their ids, and where to look for them. */
export type HookOptions = { only?: string[]; context?: Partial<HarnessContext> }

/** Writes our hooks into every agent that is installed. One that fails never stops the others. */
export function install(target: HookTarget, options: HookOptions = {}): HookOutcome[] {
  if (!target.command.length && !target.http) throw new Error('plovertack: a target needs a command to run')
  const marks = checkedMarks(target)
  const context = defaultContext(options.context)
  return chosen(options).map(harness => {
    const file = harness.file(context, marks.mark)
    if (!harness.present(context)) return outcomeOf(harness, file, 'absent')
    if (!target.command.length && !harness.http) {
      const note = 'no command for a hook to run, and this harness takes no http hooks'
      return outcomeOf(harness, file, 'skipped', { note })
    }
    return orFailed(harness, file, () => {
      const outcome = harness.install(context, target)
      const inPlace = outcome.outcome === 'written' || outcome.outcome === 'kept'
      return inPlace && harness.approval ? { ...outcome, approval: harness.approval(context, marks) } : outcome
    })
  })
}

/** Takes our hooks out of every agent, also of those that are no longer installed. */
export function remove(marks: Partial<Marks> = {}, options: HookOptions = {}): HookOutcome[] {
  const checked = checkedMarks(marks)
  const context = defaultContext(options.context)
  return chosen(options).map(harness =>
    orFailed(harness, harness.file(context, checked.mark), () => harness.remove(context, checked)),
  )
}

export function status(marks: Partial<Marks> = {}, options: HookOptions = {}): HookStatus[] {
  const checked = checkedMarks(marks)
  const context = defaultContext(options.context)
  return chosen(options).map(harness => {
    const present = harness.present(context)
    const installed = present && saysSo(() => harness.installed(context, checked))
    return {
      harness: harness.id,
      name: harness.name,
      file: harness.file(context, checked.mark),
      present,
      installed,
      ...(installed && saysSo(() => harness.switchedOff?.(context)) && { switchedOff: true as const }),
      ...(installed && harness.approval && { approval: harness.approval(context, checked) }),
    }
  })
}

function checkedMarks(given: Partial<Marks>): Marks {
  return { mark: checkMark(markOf(given)), ...(given.urlMark && { urlMark: given.urlMark }) }
}

function chosen({ only }: HookOptions): readonly Harness[] {
  return only ? HARNESSES.filter(({ id }) => only.includes(id)) : HARNESSES
}

/** What an agent's files say; one that can't be read says nothing, and keeps nobody from hearing of the other agents. */
function saysSo(asked: () => boolean | undefined): boolean {
  try {
    return asked() ?? false
  } catch {
    return false
  }
}

function orFailed(harness: Harness, file: string, step: () => HookOutcome): HookOutcome {
  try {
    return editAgentFiles(step)
  } catch (error) {
    return outcomeOf(harness, file, 'failed', { note: messageOf(error) })
  }
}
