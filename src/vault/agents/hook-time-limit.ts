import { eventNamed, traitsById } from '../plovertack/harness-traits.ts'

const HOOK_DEADLINE_MS = 8000
const HOOK_START_DEADLINE_MS = 25_000

/** How long an agent's hook may take at this event: less than the agent itself waits for it. */
export function hookDeadline(client: string, event: string): number {
  const traits = traitsById(client)
  const kind = eventNamed(traits, event)?.ours
  if (kind === 'start') return HOOK_START_DEADLINE_MS
  return (kind === 'end' && traits?.endMs) || HOOK_DEADLINE_MS
}
