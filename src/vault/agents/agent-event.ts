import { canCarry, type HookAnswer, shape } from '../plovertack/answer-form.ts'
import { traitsById } from '../plovertack/harness-traits.ts'
import { type HookEvent, parseEvent } from '../plovertack/hook-event.ts'
import { HOOK_TEXT_CAP } from './capped-text.ts'

/** An agent's event, with the agent that told it. */
export type AgentEvent = HookEvent & { client: string }

/** What an agent sent to its hook; null when it is nothing to hear. */
export function normalize(client: string, eventName: string, payload: unknown): AgentEvent | null {
  const event = parseEvent(client, eventName, payload)
  if (!event) return null
  const { transcript, ...rest } = event
  return { ...rest, client, ...(transcript && /\.jsonl$/i.test(transcript) && { transcript }) }
}

/** The answer as that agent reads it. */
export function shaped(event: HookEvent, answer: HookAnswer): string {
  return shape(event, answer, { cap: HOOK_TEXT_CAP })
}

/** Whether the agent passes text on to its model at this event. */
export function carriesContext({ harness, kind, event }: HookEvent): boolean {
  return canCarry(harness, kind, event)
}

/** Whether the agent reads what its hook prints at this event: text for its model, or at the end a message for the person. */
export function readsAnswer(event: HookEvent): boolean {
  return carriesContext(event) || (event.kind === 'end' && traitsById(event.harness)?.messages === true)
}
