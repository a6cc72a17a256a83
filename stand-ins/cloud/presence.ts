import { isRecord } from '../../src/base/json-of.ts'
import type { Cloud, Holder, Machine, Presence } from './cloud-context.ts'
import { text } from './http/answer.ts'
import { agentWords, noteAgent } from './named-agent.ts'
import { numbersByPresence, presenceKey } from './state/agent-numbers.ts'
import { type Project, projectsOfTeam } from './state/projects.ts'

const SAID_MOST = 64 * 1024

export function presenceOf(cloud: Cloud, project: Project): Machine[] {
  return numbered(
    cloud,
    project,
    [...(cloud.presence.get(project.id)?.values() ?? [])].map(({ said }) => said),
  )
}

/** The sessions with the numbers that they have on their team's board. */
function numbered(cloud: Cloud, { team }: Project, machines: Machine[]): Machine[] {
  const numbers = machines.length === 0 ? new Map<string, number>() : numbersByPresence(cloud.state, team)
  const withNumber = (session: Record<string, unknown>) => {
    const number = numbers.get(text(session.session))
    return number === undefined ? session : { ...session, number }
  }
  return machines.map(machine => ({ ...machine, sessions: machine.sessions.map(withNumber) }))
}

/** An agent got its number while people see it at work. */
export function tellNumber(cloud: Cloud, team: string, client: string, session: string): void {
  const key = presenceKey(client, session)
  for (const project of projectsOfTeam(cloud.state, team)) {
    const changed = presenceOf(cloud, project).filter(({ sessions }) => sessions.some(one => one.session === key))
    if (changed.length > 0) cloud.bells.ringPeople(project.id, { v: 1, kind: 'presence', changed })
  }
}

/** Takes what a machine says of its agents, the whole of it each time, and tells everybody. */
export function sayPresence(
  cloud: Cloud,
  project: Project,
  holder: Holder,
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
  const sessions = (Array.isArray(said.sessions) ? said.sessions : []).filter(isRecord)
  const known: NonNullable<ReturnType<Presence['get']>> = cloud.presence.get(project.id) ?? new Map()
  cloud.presence.set(project.id, known)
  // Everybody hears the ids of the machines: with one alone nobody speaks for its person.
  const speaker = known.get(machine)?.holder
  if (speaker && speaker.account !== holder.account) {
    send({ v: 1, kind: 'presence-refused', reason: "somebody else's machine has this name", cap: SAID_MOST, bytes })
    return
  }
  if (sessions.length === 0) {
    if (known.delete(machine)) cloud.bells.ringPeople(project.id, { v: 1, kind: 'presence', gone: [machine] })
    return
  }
  for (const session of sessions) noteAgent(cloud, project.id, agentWords(session), 'presence')
  const now = { machine, ...(text(said.name) && { name: text(said.name) }), sessions }
  known.set(machine, { holder, said: now })
  cloud.bells.ringPeople(project.id, { v: 1, kind: 'presence', changed: numbered(cloud, project, [now]) })
}

/** A socket closed: what was said on it no longer holds, unless the machine has said it on another one since. */
export function leavePresence(cloud: Cloud, project: string, holder: Holder): void {
  const known = cloud.presence.get(project)
  const gone = [...(known ?? [])].flatMap(([machine, said]) => (said.holder === holder ? [machine] : []))
  if (gone.length === 0) return
  for (const machine of gone) known!.delete(machine)
  cloud.bells.ringPeople(project, { v: 1, kind: 'presence', gone })
}
