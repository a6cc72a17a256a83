import { hookAnswer } from './hook-answer.ts'
import { normalize, shaped } from './hook-talk.ts'

/** What an agent's hook prints when no background service answers: only what can be told without its memory. */
export async function localHookAnswer(client: string, eventName: string, payload: unknown): Promise<string> {
  const event = normalize(client, eventName, payload)
  return event ? shaped(event, await hookAnswer(event, { sessions: [] })) : ''
}
