import { agentName } from '../../../install/agent-names.ts'
import { aiTag } from '../../../install/detected-agent.ts'

/** The metadata by which a save made in this process says whether a person or an agent made it, and which agent. */
export function saveTag(): Record<string, string> {
  return aiTag(process.env, agentName) ?? {}
}
