import { asFields, isRecord } from '../../src/base/json-of.ts'
import { hashOf } from '../store/hashes.ts'
import { accountById } from './accounts.ts'
import { type Cloud, type Holder, type Machine, now, type Presence } from './cloud-context.ts'
import type { CloudState } from './cloud-state.ts'
import { type Answer, type Ask, ok, refuse, text } from './http/answer.ts'
import type { Route } from './http/routes.ts'
import { type Project, projectsOfTeam } from './projects.ts'
import { byRepository, type Entered } from './scoped-tokens.ts'

/** When agents were last heard of in a project. */
export const agents: Route[] = [byPeople('GET', '/seen', listSeen)]

/** Whoever only opened a public link learns nothing of the people at work. */
export function byPeople(
  method: string,
  path: string,
  answer: (cloud: Cloud, ask: Ask, entered: Entered) => Answer,
): Route {
  return byRepository(method, path, (cloud, ask, entered) => {
    if (entered.access.role === null) return refuse(403, 'no_access', 'only people of this project see who is at work')
    return answer(cloud, ask, entered)
  })
}

function listSeen(cloud: Cloud, ask: Ask, { project }: Entered): Answer {
  const name = text(ask.query.get('name')).toLowerCase()
  const isNamed = (found: string) => found === name || found.replace(/-[0-9a-f]{3}$/, '') === name
  const seen = seenAgents(cloud.state, project.id)
  return ok({ seen: name === '' ? seen : seen.filter(agent => isNamed(agent.name.toLowerCase())) })
}

/** When an agent was last heard of in a project, and by what. */
type SeenAgent = { name: string; at: number; client?: string; model?: string; what?: string }

function seenAgents(state: CloudState, project: string): SeenAgent[] {
  const rows = state.prepare('SELECT seen FROM seen WHERE project = ?').pluck().all(project) as string[]
  return rows.map(row => JSON.parse(row) as SeenAgent).sort((a, b) => b.at - a.at)
}

/** Remembers when an agent was last heard of in a project. */
export function noteAgent(cloud: Cloud, project: string, { client, name, model }: AgentWords, what: string): void {
  const by = { ...(client && { client }), ...(model !== undefined && { model }) }
  noteSeen(cloud.state, project, { name, at: now(cloud), ...by, what })
}

function noteSeen(state: CloudState, project: string, seen: SeenAgent): void {
  if (seen.name === '') return
  state
    .prepare('INSERT OR REPLACE INTO seen (project, name, seen) VALUES (?, ?, ?)')
    .run(project, seen.name, JSON.stringify(seen))
}

/** Who an agent says it is, in what it writes. */
type AgentWords = { client: string; session?: string; name: string; model?: string }

export function agentWords(said: unknown): AgentWords {
  const { client, session, name, model } = asFields(said)
  return {
    client: text(client),
    ...(text(session) && { session: text(session) }),
    name: text(name) || text(client) || 'agent',
    ...(text(model) && { model: text(model) }),
  }
}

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
  // A computer only knows what its system calls the person.
  const name = accountById(cloud.state, holder.account)?.name ?? text(said.name)
  const now = { machine, ...(name && { name }), sessions }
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

/** The number of an agent's session on its team's board, given out at its first entry. */
export function giveAgentNumber(state: CloudState, team: string, client: string, session: string): number {
  state
    .prepare(
      `INSERT OR IGNORE INTO agents (team, client, session, number)
       VALUES (@team, @client, @session, (SELECT coalesce(max(number), 0) + 1 FROM agents WHERE team = @team))`,
    )
    .run({ team, client, session })
  return agentNumber(state, team, client, session)!
}

export function agentNumber(state: CloudState, team: string, client: string, session: string): number | undefined {
  const known = state.prepare('SELECT number FROM agents WHERE team = ? AND client = ? AND session = ?')
  return known.pluck().get(team, client, session) as number | undefined
}

/** The numbers of a team's agents by the short key under which their presence is said. */
function numbersByPresence(state: CloudState, team: string): Map<string, number> {
  const agents = state.prepare('SELECT client, session, number FROM agents WHERE team = ?').all(team)
  const rows = agents as { client: string; session: string; number: number }[]
  return new Map(rows.map(({ client, session, number }) => [presenceKey(client, session), number]))
}

export function presenceKey(client: string, session: string): string {
  return hashOf(`${client}:${session}`).slice(0, 16)
}
