import { agentWords, noteAgent } from './agent-words.ts'
import type { Cloud } from './cloud-context.ts'
import { text } from './http/answer.ts'
import { numbersByPresence } from './state/agent-numbers.ts'
import type { Project } from './state/projects.ts'

/** Which agents are at work, by project and machine. It lives as long as the sockets on which it was said. */
export type Presence = Map<string, Map<string, { holder: object; told: Machine }>>
type Machine = { machine: string; name?: string; sessions: Record<string, unknown>[] }

const SAID_MOST = 64 * 1024

export function presenceOf(cloud: Cloud, project: string): Machine[] {
  return [...(cloud.presence.get(project)?.values() ?? [])].map(({ told }) => told)
}

/** Takes what a machine says of its agents, the whole of it each time, and tells everybody. */
export function sayPresence(
  cloud: Cloud,
  project: Project,
  holder: object,
  said: Record<string, unknown>,
  send: (frame: Record<string, unknown>) => void,
): void {
  const machine = text(said.machine)
  const bytes = Buffer.byteLength(JSON.stringify(said))
  const isNamed = /^[0-9a-f]{16}$/.test(machine)
  if (!isNamed || bytes > SAID_MOST) {
    const reason = isNamed ? 'too much at once' : 'a machine is named by 16 hex digits'
    send({ v: 1, kind: 'presence-refused', reason, cap: SAID_MOST, bytes })
    return
  }
  const numbers = numbersByPresence(cloud.state, project.team)
  const sessions = (Array.isArray(said.sessions) ? said.sessions : []).filter(isRecord).map(session => {
    const number = numbers.get(text(session.session))
    return number === undefined ? session : { ...session, number }
  })
  const known = cloud.presence.get(project.id) ?? new Map()
  cloud.presence.set(project.id, known)
  if (sessions.length === 0) {
    if (known.delete(machine)) cloud.bells.ringPeople(project.id, { v: 1, kind: 'presence', gone: [machine] })
    return
  }
  for (const session of sessions) noteAgent(cloud, project.id, agentWords(session), 'presence')
  const told = { machine, ...(text(said.name) && { name: text(said.name) }), sessions }
  known.set(machine, { holder, told })
  cloud.bells.ringPeople(project.id, { v: 1, kind: 'presence', changed: [told] })
}

/** A socket closed: what was said on it no longer holds, unless the machine has said it on another one since. */
export function leavePresence(cloud: Cloud, project: string, holder: object): void {
  const known = cloud.presence.get(project)
  const gone = [...(known ?? [])].flatMap(([machine, said]) => (said.holder === holder ? [machine] : []))
  if (gone.length === 0) return
  for (const machine of gone) known!.delete(machine)
  cloud.bells.ringPeople(project, { v: 1, kind: 'presence', gone })
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}
