import { join } from 'node:path'
import { isId } from '../../base/ids.ts'
import { userName } from '../../base/user-name.ts'
import { agentName, presenceSessionOf, sessionKeyOf } from '../../install/agent-names.ts'
import { machineId } from '../../install/machine-id.ts'
import { isInFolder, pathKey } from '../../install/path-key.ts'
import type { AgentSession, AgentWork } from '../agents/agent-event.ts'
import { pathUnder } from '../agents/project-paths.ts'
import type { BellMessage } from '../cloud/bell-connection.ts'
import { readPosition } from '../history/position.ts'
import { projectSwarmRule } from '../team/team-rules.ts'
import { hasEndedQuietly, heardAgents, sessionKey, sessionsHeard } from './agent-sessions.ts'
import type {
  HeldProject,
  PresenceRecord,
  RunningService,
  SaidSession,
  ServiceProject,
  Subproject,
} from './service-host.ts'

const PAUSE_MS = 500

type Due = { spreads: boolean }
const due = new WeakMap<RunningService, Map<string, Due>>()

/**
 * Has a heard project's presence worked out and said soon; any number of calls until then say it once. It `spreads` to
 * the project's subprojects, but no further: projects may be linked in a ring.
 */
export function sayPresence(service: RunningService, projectKey: string, spreads = true): void {
  const waiting = due.get(service) ?? new Map<string, Due>()
  due.set(service, waiting)
  const planned = waiting.get(projectKey)
  if (planned) {
    planned.spreads ||= spreads
    return
  }
  const plan = { spreads }
  waiting.set(projectKey, plan)
  setTimeout(() => {
    waiting.delete(projectKey)
    void say(service, projectKey, plan.spreads)
  }, PAUSE_MS).unref()
}

/** The same for the project around a folder in which an agent did something, and for what is linked into it. */
export function sayPresenceIn(service: RunningService, folder: string): void {
  const around = service.projectAround(folder)
  if (!around) return
  sayPresence(service, pathKey(around.p.path))
  sayInLinked(service, around, service.knownSubprojectsOf(around.p.path))
}

/** Takes what the vault says of the machines at work into what is known of them. */
export function mergePresence(held: PresenceRecord | undefined, heard: BellMessage): PresenceRecord {
  const machines = new Map<string, Record<string, unknown>>()
  const take = (entries: unknown) => {
    for (const entry of Array.isArray(entries) ? entries : []) {
      if (typeof entry?.machine === 'string') machines.set(entry.machine, entry)
    }
  }
  if (!Array.isArray(heard.machines)) take(held?.machines)
  take(heard.machines)
  take(heard.changed)
  for (const gone of Array.isArray(heard.gone) ? heard.gone : []) machines.delete(gone)
  return { v: 1, kind: 'presence', machines: [...machines.values()] }
}

async function say(service: RunningService, projectKey: string, spreads: boolean): Promise<void> {
  const { host, projects } = service
  const held = projects.get(projectKey)
  if (!held?.bell.presence) return
  try {
    const isOn = host.presenceOn?.() ?? true
    const atWork = projectsAtWork(service)
    const { path } = held.p
    // After an outage the bells of all projects open at once, and each asked for its links would start an engine.
    const links = atWork.has(held) ? await service.subprojectsOf(path) : service.knownSubprojectsOf(path)
    if (spreads) sayInLinked(service, held, links ?? [])
    const sessions = [
      ...ownSessions(service, held, links),
      ...(await sessionsInLinks(service, held, atWork)),
      ...sessionsInOtherCopies(service, held),
    ]
    await held.bell.presence(isOn ? sessions : [])
  } catch (error) {
    host.say(`presence of ${held.p.name} was not said: ${(error as Error).message}`)
  }
}

function sayInLinked(service: RunningService, held: HeldProject, links: Subproject[]): void {
  for (const [key, other] of service.projects) {
    if (other !== held && links.some(({ project }) => project === other.p.repository)) sayPresence(service, key, false)
  }
}

/** Files of subprojects are those projects' to tell; when it is not known which they are, none are told. */
function ownSessions(service: RunningService, held: HeldProject, links: Subproject[] | null): SaidSession[] {
  const live = liveSessions(service, held)
  if (!links) return live.map(session => ({ ...session, files: [], touched: [] }))
  if (links.length === 0) return live
  const skip = links.map(link => folderOf(held, link))
  return live.map(session => ({ ...session, skip }))
}

/** Sessions of other projects that work on this one where it is linked into them. */
async function sessionsInLinks(
  service: RunningService,
  held: HeldProject,
  atWork: ReadonlySet<HeldProject>,
): Promise<SaidSession[]> {
  const said: SaidSession[] = []
  for (const other of atWork) {
    if (other === held) continue
    const links = (await service.subprojectsOf(other.p.path)) ?? []
    for (const link of links.filter(({ project }) => project === held.p.repository)) {
      const root = folderOf(other, link)
      const inside = (file: string) => isInFolder(file, root)
      for (const session of liveSessions(service, other)) {
        const [files, touched] = [session.files.filter(inside), session.touched.filter(inside)]
        if (files.length + touched.length > 0 || inside(session.cwd)) said.push({ ...session, files, touched, root })
      }
    }
  }
  return said
}

function sessionsInOtherCopies(service: RunningService, held: HeldProject): SaidSession[] {
  return [...service.projects.values()]
    .filter(other => other !== held && other.p.repository === held.p.repository)
    .flatMap(other => {
      const { path } = other.p
      return liveSessions(service, other).map(session => ({ ...session, root: path, copy: path }))
    })
}

function projectsAtWork(service: RunningService): Set<HeldProject> {
  const live = sessionsHeard(service).filter(session => !hasEndedQuietly(session))
  return new Set(live.flatMap(({ cwd }) => service.projectAround(cwd) ?? []))
}

function liveSessions(service: RunningService, held: HeldProject): (AgentSession & { touched: string[] })[] {
  const { files } = heardAgents(service)
  return sessionsHeard(service)
    .filter(session => service.projectAround(session.cwd) === held && !hasEndedQuietly(session))
    .map(session => ({ ...session, touched: files.get(sessionKey(session))?.touched ?? [] }))
}

function folderOf({ p }: HeldProject, { path }: Subproject): string {
  return join(p.path, ...path.split('/'))
}

type Branch = { id: string; name: string } | null

/** So many paths a session has at most, of each kind. */
const PATHS_MOST = 512

/** The message that tells a project's vault which agents work on it here, with the latest paths that `most` bytes hold. */
export async function presencePost(
  project: ServiceProject,
  sessions: SaidSession[],
  most = Number.POSITIVE_INFINITY,
): Promise<object> {
  const rule = sessions.length > 0 ? await projectSwarmRule(project.repository) : 'off'
  const said = rule === 'off' ? [] : sessions
  const branches = new Map<string, Branch>()
  for (const copy of new Set(said.map(session => session.copy ?? project.path))) {
    branches.set(copy, await branchOf(copy))
  }
  const name = personName()
  const told = said.map(session => {
    const paths = pathsOf(session, session.root ?? project.path)
    const work = rule === 'full' && session.work ? workFor(session.work, paths.editing) : undefined
    const branch = branches.get(session.copy ?? project.path) ?? null
    return { ...whoOf(session), branch, ...paths, ...(work && { work }) }
  })
  for (let count = PATHS_MOST; ; count /= 2) {
    const latest = told.map(({ editing, reading, ...one }) => {
      return { ...one, editing: editing.slice(-count), reading: reading.slice(-count) }
    })
    const post = { v: 1, kind: 'presence', machine: machineId(), ...(name && { name }), sessions: latest }
    if (count === 1 || Buffer.byteLength(JSON.stringify(post)) <= most) return post
  }
}

/** The name said with this machine's presence, or null when there is none. */
function personName(): string | null {
  return (process.env.VELLORAN_PERSON_NAME ?? userName())?.slice(0, 120) || null
}

function whoOf({ client, session, model, status, at }: SaidSession): object {
  return {
    session: presenceSessionOf(client, session),
    key: sessionKeyOf(session),
    name: agentName(client, session),
    ...(model && { model }),
    client,
    status,
    at,
  }
}

async function branchOf(copy: string): Promise<Branch> {
  const position = await readPosition(copy).catch(() => null)
  const id = position?.branchId?.toLowerCase() ?? ''
  return position && isId(id) ? { id, name: position.branchName } : null
}

/** The session's files inside the project, as its paths. */
function pathsOf({ files, touched, skip = [] }: SaidSession, root: string): { editing: string[]; reading: string[] } {
  const paths = (of: string[]) =>
    of.filter(file => !skip.some(folder => isInFolder(file, folder))).flatMap(file => pathUnder(root, file) ?? [])
  const editing = paths(files)
  return { editing, reading: paths(touched).filter(path => !editing.includes(path)) }
}

/** The part of an agent's work that the others on the project are shown. */
type PresenceWork = AgentWork & { area?: string }

const PATHS_LOOKED_AT = 20

/** What to show of an agent's work; nothing when there is nothing to tell. */
export function workFor(work: AgentWork, paths: readonly string[]): PresenceWork | undefined {
  const area = areaOf(paths)
  const shown: PresenceWork = {
    ...(work.title && { title: work.title }),
    ...(work.step && { step: work.step, ...(work.stepAt && { stepAt: work.stepAt }) }),
    ...(work.plan?.now && { plan: work.plan }),
    ...(area && { area }),
    ...(work.turnAt && { turnAt: work.turnAt, ...(work.turnEndAt && { turnEndAt: work.turnEndAt }) }),
  }
  return Object.keys(shown).length > 0 ? shown : undefined
}

/** The folder where most of the latest paths lie, the longer one on a tie; empty when they lie in none. */
export function areaOf(paths: readonly string[]): string {
  const counts = new Map<string, number>()
  for (const path of paths.slice(-PATHS_LOOKED_AT)) {
    const end = path.lastIndexOf('/')
    const folder = path.slice(0, end + 1)
    if (end > 0) counts.set(folder, (counts.get(folder) ?? 0) + 1)
  }
  const most = [...counts].sort(([a, countA], [b, countB]) => countB - countA || b.length - a.length)[0]
  return most?.[0] ?? ''
}
