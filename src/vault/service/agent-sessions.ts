import { join } from 'node:path'
import { writeFileAtomic } from '../../base/replace-file.ts'
import { isRecent } from '../../base/times.ts'
import { MODELS_FILE } from '../../install/agent-names.ts'
import type { AgentEvent, AgentSession, SessionFiles } from '../agents/agent-event.ts'
import { traitsById } from '../plovertack/harness.ts'
import { filesOf } from '../plovertack/hook-event.ts'
import type { RunningService } from './service-host.ts'
import { type TranscriptNews, transcripts } from './transcripts.ts'

/** A session that nobody heard for this long has ended. */
const SESSION_MS = 24 * 3_600_000
/** No agent at work says nothing for so long. */
const SILENT_MS = 3_600_000
const EDITED_MOST = 200
const TOUCHED_MOST = 500

/** The agents' sessions that a running service has heard. */
type HeardAgents = {
  /** By `sessionKey`. */
  sessions: Map<string, AgentSession>
  files: Map<string, SessionFiles>
  transcripts: ReturnType<typeof transcripts>
  models: ReturnType<typeof agentModels>
}

const heard = new WeakMap<RunningService, HeardAgents>()

export function heardAgents(service: RunningService): HeardAgents {
  let agents = heard.get(service)
  if (!agents) {
    agents = {
      sessions: new Map(),
      files: new Map(),
      transcripts: transcripts(),
      models: agentModels(() => service.host.dataDir()),
    }
    heard.set(service, agents)
  }
  return agents
}

/** Every session that has not ended, as far as was heard. */
export function sessionsHeard(service: RunningService): AgentSession[] {
  const agents = heardAgents(service)
  dropOld(agents, Date.now())
  return [...agents.sessions.values()]
}

export function sessionKey({ client, session }: { client: string; session: string }): string {
  return `${client}:${session}`
}

/** Takes an event into what is known of its session, and tells the linked processes. */
export function hear(service: RunningService, event: AgentEvent): AgentSession {
  const now = Date.now()
  const agents = heardAgents(service)
  dropOld(agents, now)
  const key = sessionKey(event)
  const session: AgentSession = agents.sessions.get(key) ?? {
    session: event.session,
    client: event.client,
    cwd: event.cwd,
    status: 'running',
    files: [],
    startedAt: now,
    at: now,
  }
  const waited = session.status === 'waiting'
  session.at = now
  session.cwd = event.cwd || session.cwd
  takeStatus(session, event)
  if (event.kind === 'edit') for (const file of filesOf(event)) addFile(session.files, file, EDITED_MOST)
  if (event.model && event.model !== session.model) {
    session.model = event.model
    agents.models.note(key, event.model)
  }
  takeWork(session, event, agents.transcripts.read(key, event.transcript, now), waited, now)
  if (event.kind === 'end') {
    forget(agents, key)
    agents.transcripts.forget(key)
  } else {
    const files = agents.files.get(key) ?? { touched: [] }
    for (const file of filesOf(event)) addFile(files.touched, file, TOUCHED_MOST)
    agents.files.set(key, files)
    agents.sessions.set(key, session)
  }
  service.tell({ kind: 'session', session: structuredClone(session), ended: event.kind === 'end' })
  return session
}

/** Whether this may be the last that is heard of a session. */
export function mayBeLast({ client, status }: AgentSession): boolean {
  return status === 'done' && traitsById(client)?.leavesUnsaid === true
}

/** Whether a session ended without saying so, as far as its silence tells. */
export function hasEndedQuietly(session: AgentSession): boolean {
  return !isRecent(session.at, longestSilence(session))
}

/** Whether a session was heard lately: an agent that was killed says no end. */
export function isHeard({ at }: AgentSession): boolean {
  return isRecent(at, SILENT_MS)
}

/** After how much silence a session has ended. */
export function longestSilence(session: AgentSession): number {
  if (mayBeLast(session)) return Number(process.env.VELLORAN_QUIET_END_MS) || 45_000
  return session.via === 'mcp' ? Number(process.env.VELLORAN_MCP_QUIET_MS) || 300_000 : SILENT_MS
}

/** One word for an agent's hooks and its MCP client. */
export function familyOf(client: string): string {
  return client
    .toLowerCase()
    .replace(/[-_ ]*(?:mcp[-_ ])?client$/, '')
    .replace(/[-_ ]mcp$/, '')
}

function dropOld(agents: HeardAgents, now: number): void {
  for (const [key, { at }] of agents.sessions) if (now - at >= SESSION_MS) forget(agents, key)
}

function forget(agents: HeardAgents, key: string): void {
  agents.sessions.delete(key)
  agents.files.delete(key)
}

function takeStatus(session: AgentSession, { kind, note, event }: AgentEvent): void {
  // Heard through its hooks, it is no longer known by its MCP calls alone.
  if (event.startsWith('mcp:')) session.via = 'mcp'
  else delete session.via
  if (kind === 'model') return
  if (kind === 'notify') {
    session.status = 'waiting'
    if (note) session.note = note
    return
  }
  session.status = kind === 'stop' ? 'done' : 'running'
  delete session.note
}

function takeWork(
  session: AgentSession,
  { kind, step, plan }: AgentEvent,
  { title, promptAt }: TranscriptNews,
  waited: boolean,
  now: number,
): void {
  const work = { ...session.work }
  if (step) Object.assign(work, { step, stepAt: now })
  if (plan) work.plan = plan
  if (title) work.title = title
  const begin = (at: number) => {
    work.turnAt = at
    delete work.turnEndAt
  }
  if (kind === 'prompt') begin(now)
  else if (kind === 'stop' || kind === 'notify') {
    if (work.turnAt && !work.turnEndAt) work.turnEndAt = now
  } else if (kind === 'tool' || kind === 'edit') {
    if (waited) begin(now)
    else if (!work.turnAt) work.turnAt = promptAt ?? now
  }
  if (Object.keys(work).length > 0) session.work = work
}

function addFile(files: string[], file: string, most: number): void {
  if (files.includes(file)) return
  files.push(file)
  if (files.length > most) files.splice(0, files.length - most)
}

const MODELS_MOST = 500

/** The models that agents' sessions work with, kept in a file for those who ask by whom a post is. */
function agentModels(dataDir: () => string): { note(sessionKey: string, model: string): void } {
  const models = new Map<string, string>()
  return {
    note(sessionKey, model) {
      models.delete(sessionKey)
      models.set(sessionKey, model)
      if (models.size > MODELS_MOST) models.delete(models.keys().next().value!)
      try {
        writeFileAtomic(join(dataDir(), MODELS_FILE), JSON.stringify({ v: 1, models: Object.fromEntries(models) }))
      } catch {}
    },
  }
}
