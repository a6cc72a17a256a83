import { hookOutput } from './hook-output.ts'
import { localHookAnswer } from './local-hook-answer.ts'

/** What an agent's hook prints, asked of the background service or built here. It never throws. */
export function runHookCommand(client: string, eventName: string, payload: string): Promise<string> {
  return hookOutput(client, eventName, payload, localHookAnswer)
}
