import type { Agent, AgentHooks, HarnessEvent } from '../../install/agents/agent.ts'
import { HOOKED_AGENTS } from '../../install/agents/agents.ts'

/** What there is to know of an agent without touching its files. */
export type HarnessTraits = Pick<Agent, 'id' | 'name'> &
  Omit<AgentHooks, 'events' | 'matchers'> & { events: readonly HarnessEvent[] }

/** Every agent in the order in which operations visit them. */
const HARNESS_TRAITS: readonly HarnessTraits[] = HOOKED_AGENTS.map(({ id, name, hooks }) => {
  const { events, matchers = {}, ...traits } = hooks
  const listed = Object.entries(events).map(([theirs, ours]): HarnessEvent => {
    const matcher = matchers[theirs]
    return matcher ? { theirs, ours, matcher } : { theirs, ours }
  })
  return { id, name, events: listed, ...traits }
})

/** What is known of an agent, if there is one of this id. */
export function traitsById(id: string): HarnessTraits | undefined {
  return HARNESS_TRAITS.find(traits => traits.id === id)
}

/** The same for an id that this library itself names. */
export function traitsOf(id: string): HarnessTraits {
  const traits = traitsById(id)
  if (!traits) throw new Error(`plovertack: no agent is called ${id}`)
  return traits
}

export function isHarnessId(id: string): boolean {
  return traitsById(id) !== undefined
}

/** The agent's event of this name, in any letter case. */
export function eventNamed(traits: HarnessTraits | undefined, name: string): HarnessEvent | undefined {
  return traits?.events.find(event => event.theirs.toLowerCase() === name.toLowerCase())
}
