import { canCarry, DEFAULT_CAP, type HookAnswer, shape } from '../plovertack/answer-form.ts'
import { traitsById } from '../plovertack/harness.ts'
import { type HookEvent, parseEvent } from '../plovertack/hook-event.ts'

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

/** The most characters of context in one answer. */
export const HOOK_TEXT_CAP = DEFAULT_CAP

/** Kept free for the line that tells what was left out. */
const REST = 200

/**
 * A head and the lines below it, as many as an answer takes; `more` tells how to read the others. The `fresh` ones stand
 * last, and have room first from the last one on: no long thread hides a warning. A line may hold names of any length
 * that others gave: one that is too long hides none of those after it.
 */
export function capped(head: string, lines: string[], more: string, fresh: string[] = []): string {
  const count = lines.length + fresh.length
  if (count === 0) return ''
  let room = HOOK_TEXT_CAP - REST - head.length - 1
  const fits = ({ length }: string) => {
    if (length + 1 > room) return false
    room -= length + 1
    return true
  }
  const last = fresh.toReversed().filter(fits).toReversed()
  const taken = [...lines.filter(fits), ...last]
  const left = count - taken.length
  return [head, ...taken, ...(left > 0 ? [`(${left} more not shown: ${more})`] : [])].join('\n')
}
