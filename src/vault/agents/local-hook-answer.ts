import { type AgentEvent, shaped } from './agent-event.ts'
import { hookAnswer } from './hook-answer.ts'

/** What an agent's hook prints when no background service answers: only what can be told without its memory. */
export async function localHookAnswer(event: AgentEvent): Promise<string> {
  return shaped(event, await hookAnswer(event, { sessions: [] }))
}
