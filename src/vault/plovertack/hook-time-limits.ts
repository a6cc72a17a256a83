import { eventNamed, type HarnessEvent, type HookTarget, traitsById } from './harness.ts'

/** How many seconds an agent is told to give our hook. */
export const DEFAULT_TIMEOUT = { start: 30, other: 10 }

/** In milliseconds, when our answer must be there: before the agent itself ends the hook. */
const HOOK_START_DEADLINE_MS = 25_000
const HOOK_DEADLINE_MS = 8000

/** How many seconds the agent gives our hook at this event. */
export function timeoutFor(target: Pick<HookTarget, 'timeout'>, event: HarnessEvent): number {
  const which = event.ours === 'start' ? 'start' : 'other'
  return target.timeout?.[which] ?? DEFAULT_TIMEOUT[which]
}

/** How many milliseconds our hook may take at this event. */
export function hookDeadline(client: string, event: string): number {
  const traits = traitsById(client)
  const kind = eventNamed(traits, event)?.ours
  if (kind === 'start') return HOOK_START_DEADLINE_MS
  return (kind === 'end' && traits?.endMs) || HOOK_DEADLINE_MS
}
