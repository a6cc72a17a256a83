/*
 * Decides from the path and credential of a WebSocket handshake whether its sender gets a Door,
 * and what that door does. doorOf picks the project, board or runners door by path, and each
 * checks the rights of the caller before it gives out rooms. A door holds closures over the cloud
 * and over what the handshake found. Its lastWord looks at the state anew on each call, so it must
 * be asked again and again for a lost right to be noticed; undefined means that the holder may
 * stay.
 */
import type { IncomingMessage } from 'node:http'
import type { Cloud } from './cloud-context.ts'
import { type Answer, refuse } from './http/answer.ts'
import { bearer, projectRefusal } from './http/routes.ts'
import { leavePresence, presenceOf, sayPresence } from './presence.ts'
import { type Entered, enterProject } from './project-rights.ts'
import { enterBoard } from './routes/board-rights.ts'
import { answerTagCalls } from './routes/tags.ts'
import { accountOfCredential } from './state/accounts.ts'
import { projectById } from './state/projects.ts'
import { badgeOf } from './state/teams.ts'

export type Frame = { kind: string } & Record<string, unknown>
type Send = (frame: Record<string, unknown>) => void

/** One holder's place at a bell: what it hears, and what it may say there. */
export type Door = {
  /** Whose news it hears, by kind and id. */
  rooms: string[]
  /** The word that ends the connection, once its holder may hear no more. */
  lastWord(): Record<string, unknown> | undefined
  entered?(send: Send): void
  heard?(frame: Frame, send: Send): void
  left?(): void
}

export const GONE = { kind: 'gone' }
const ACCESS_CHANGED = { kind: 'reconnect', reason: 'access', retry_after: 0 }
const SCOPE_CHANGED = { kind: 'reconnect', reason: 'scope', retry_after: 0 }

/** Where a handshake leads, or why it is refused. */
export function doorOf(cloud: Cloud, request: IncomingMessage): Door | Answer | 'gone' {
  // A request carries just a path, and URL needs a base to parse it; the host given here plays no
  // part in the matching.
  const url = new URL(request.url ?? '/', 'http://cloud')
  const project = /^\/v1\/repositories\/([^/]+)\/doorbell$/.exec(url.pathname)?.[1]
  if (project !== undefined) return projectDoor(cloud, request, project)
  const team = /^\/v1\/teams\/([\w-]+)\/board\/bell$/.exec(url.pathname)?.[1]
  if (team !== undefined) return boardDoor(cloud, request, team)
  if (url.pathname === '/api/runners/bell') return runnersDoor(cloud, request, url.searchParams.get('team') ?? '')
  return refuse(404, 'no_route', 'no socket is served there')
}

function projectDoor(cloud: Cloud, request: IncomingMessage, id: string): Door | Answer | 'gone' {
  const entry = enterProject(cloud, { token: bearer(request), repository: id, purpose: 'read' })
  // A deleted project is told apart from other refusals, so that the caller can give it an ending
  // of its own instead of an HTTP answer.
  if (!entry.ok) return entry.why.kind === 'deleted' ? 'gone' : projectRefusal(entry.why)
  const { project, access } = entry
  const lastWord = () => {
    // The project is looked up again by id, and its scope is held against that of the project
    // found at the handshake. Deletion is tested first, since a project that is gone has no scope
    // to compare.
    const current = projectById(cloud.state, project.id)
    if (!current || current.deletedAt !== null) return GONE
    return current.scope === project.scope ? undefined : SCOPE_CHANGED
  }
  const door = { rooms: [`project/${project.id}`], lastWord }
  // Whoever only opened a public link learns nothing of the people at work.
  if (access.role === null) return { ...door, heard: (frame, send) => hearTags(cloud, entry, frame, send) }
  const holder = { account: entry.account.id }
  // Holders with a role also join the people room, get the present state on entering, and are
  // taken out of the presence on leaving. The same holder goes to sayPresence and leavePresence,
  // so what is said is withdrawn under the same account.
  return {
    rooms: [...door.rooms, `people/${project.id}`],
    lastWord,
    entered: send => send({ v: 1, kind: 'presence', machines: presenceOf(cloud, project) }),
    heard: (frame, send) => {
      if (frame.kind === 'presence') sayPresence(cloud, project, holder, frame, send)
      else hearTags(cloud, entry, frame, send)
    },
    left: () => leavePresence(cloud, project.id, holder),
  }
}

/** Tag calls that come over the socket count as those sent to the route, with the token that they bring. */
function hearTags(cloud: Cloud, { project }: Entered, frame: Frame, send: Send): void {
  // Frames of another kind, or without a text id, get no answer. The id goes back with the answer,
  // so that the client can match it to its call.
  if (frame.kind !== 'tags' || typeof frame.id !== 'string') return
  const answer = answerTagCalls(cloud, { token: String(frame.token), project: project.id, calls: frame.calls })
  if (answer) send({ v: 1, kind: 'tags-answer', id: frame.id, status: answer.status, body: answer.json })
}

function boardDoor(cloud: Cloud, request: IncomingMessage, team: string): Door | Answer {
  const entry = enterBoard(cloud, bearer(request), team)
  if ('status' in entry) return entry
  // Having no badge and being a `visitor` count alike here: either ends the connection with a call
  // to reconnect.
  const isOn = () => !['visitor', undefined].includes(badgeOf(cloud.state, team, entry.account.id))
  return { rooms: [`board/${team}`], lastWord: () => (isOn() ? undefined : ACCESS_CHANGED) }
}

function runnersDoor(cloud: Cloud, request: IncomingMessage, team: string): Door | Answer {
  const account = accountOfCredential(cloud.state, bearer(request) ?? '')
  if (!account) return refuse(401, 'signed_out', 'sign in first')
  // Any badge will do here, that of a visitor included, unlike at the board. The same test admits
  // the holder and later feeds lastWord.
  const isOn = () => badgeOf(cloud.state, team, account.id) !== undefined
  if (!isOn()) return refuse(404, 'not_found', 'no such team')
  return { rooms: [`runners/${team}`], lastWord: () => (isOn() ? undefined : ACCESS_CHANGED) }
}
