import { pathKey } from '../../install/path-key.ts'
import type { AgentEvent } from '../agents/agent-event.ts'

const TOUCHES_MOST = 20_000

/** Tells whether an event names a file that its client has not touched before. */
export function firstTouches(): (event: AgentEvent) => boolean {
  const touched = new Set<string>()
  return ({ client, file }) => {
    if (!file) return false
    const key = `${client}\n${pathKey(file)}`
    if (touched.has(key)) return false
    if (touched.size >= TOUCHES_MOST) touched.clear()
    touched.add(key)
    return true
  }
}
