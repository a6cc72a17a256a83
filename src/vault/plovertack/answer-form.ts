import { eventNamed, type HookKind, traitsById } from './harness.ts'
import type { HookEvent } from './hook-event.ts'

/** What a hook has to say: to the agent's model, and to the person. */
export type HookAnswer = { context?: string; message?: string }

/** The longest context that an answer passes on, in characters. */
export const DEFAULT_CAP = 9500
const MESSAGE_CAP = 2000

/** The answer as the agent reads it from its hook's output; empty when it would take nothing of it. */
export function shape(
  event: Pick<HookEvent, 'harness' | 'kind' | 'event'>,
  answer: HookAnswer,
  options: { cap?: number } = {},
): string {
  const traits = traitsById(event.harness)
  if (!traits) return ''
  const carried = canCarry(event.harness, event.kind, event.event)
  const context = carried ? cut(answer.context, options.cap ?? DEFAULT_CAP) : ''
  const message = traits.messages ? cut(answer.message, MESSAGE_CAP) : ''
  if (!context && !message) return ''
  switch (traits.answer) {
    case 'claude':
      return event.kind === 'start' && !message ? context : claudeJson(event.event, context, message)
    case 'claude-json':
      return claudeJson(event.event, context, message)
    case 'copilot':
      return JSON.stringify({ additionalContext: context })
    case 'cursor':
      return JSON.stringify({ additional_context: context })
    case 'hermes':
      return JSON.stringify({ context })
    case 'antigravity':
      return JSON.stringify({ injectSteps: [{ systemMessage: { systemMessage: context } }] })
    case 'stdout':
      return context
    case 'none':
      return ''
  }
}

/** Whether the agent passes an answer on to its model at this event. */
export function canCarry(harness: string, kind: HookKind, event = ''): boolean {
  const traits = traitsById(harness)
  // An edit that came as a tool event is judged as that: the agent knows nothing of the finer kind.
  return traits?.carries.includes(eventNamed(traits, event)?.ours ?? kind) ?? false
}

function claudeJson(hookEventName: string, additionalContext: string, systemMessage: string): string {
  return JSON.stringify({
    ...(additionalContext && { hookSpecificOutput: { hookEventName, additionalContext } }),
    ...(systemMessage && { systemMessage }),
  })
}

function cut(text: string | undefined, most: number): string {
  const trimmed = text?.trim() ?? ''
  const isLong = trimmed.length > most
  const kept = isLong ? `${trimmed.slice(0, Math.max(0, most - 60))}\n(cut at ${most} characters)` : trimmed
  // Half of a letter of two units, left by a cut, has the model's provider refuse the agent's every next request.
  return kept.replace(/\p{Surrogate}/gu, '')
}
