import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { every } from '../../base/every.ts'
import { asFields, asList, words } from '../../base/json-of.ts'
import { noteAgentNumbers } from '../../install/kept-agent-numbers.ts'
import { machineId } from '../../install/machine-id.ts'
import { type BellMessage, type Doorbell, openDoorbell, projectBell } from '../cloud/bell-connection.ts'
import { isStaleAnswer } from '../cloud/vault-requests.ts'
import { forgetVaultJwt, vaultJwt } from '../cloud/vault-tokens.ts'
import { noteVerdictRing } from '../copy/transfer/push-verdict.ts'
import { tellLiveChanged } from '../engine/tree-changes.ts'
import { localFiles } from '../never-share/local-walk.ts'
import { projectTeamOf } from '../projects/hosted-project.ts'
import { holdSend, releaseSend } from '../service-calls/hand-to-service.ts'
import { type Refreshed, refreshTags } from '../tags/refresh-tags.ts'
import { tagAnswersOf, tagIO } from '../tags/tag-link.ts'
import { canSendTagCalls, drainTagSpool, pendingTagCalls, tagSpoolOf } from '../tags/tag-outbox.ts'
import type { BatchFailure, TagAnswer, TagCall, TagIO } from '../tags/tag-records.ts'
import { runtimeOf } from '../turns/runtime.ts'
import { followOnOpen, followRing, tagsFailed } from '../watching/project-bells.ts'
import { armFollow, disarmFollow } from '../watching/retry-pushes.ts'
import { holdBoardBell, releaseBoardBell } from './board-bells.ts'
import { outboxFailed, outboxNews, sendBoardOutbox, slowing } from './retry-posts-and-tags.ts'
import { presencePost } from './say-presence.ts'
import type { RingNews, SaidSession, ServiceBell, ServiceProject } from './service-host.ts'

const SERVICE_DRAIN_MS = 5000
const SERVICE_GATHER_MS = 1000

/** Opens a project's bell in the background service: its news come in there, and what waits for the vault goes out. */
export function openServiceBell(project: ServiceProject, onNews: (news: RingNews) => void): ServiceBell {
  const { path, repository } = project
  const spool = tagSpoolOf(path)
  let journal = tagJournal()
  let closed = false
  let team: string | undefined
  let gathering: NodeJS.Timeout | undefined
  let drainingTags = false
  const tagPace = slowing()
  let said: SaidSession[] = []
  let presenceMost = Number.POSITIVE_INFINITY

  const tell = (news: Omit<RingNews, 'at'>) => {
    if (!closed) onNews({ ...news, at: Date.now() })
  }

  /** `hurry` when somebody waits for it, or the vault may be back. */
  function drain(hurry = false): void {
    if (closed) return
    if (team !== undefined) sendBoardOutbox(team, tell, hurry)
    if (hurry) tagPace.hurry()
    // Most projects never had a call.
    if (!drainingTags && tagPace.isDue() && existsSync(spool) && canSendTagCalls(path)) void drainTags()
  }

  async function drainTags(): Promise<void> {
    drainingTags = true
    try {
      const drained = await drainTagSpool(socketTagIO(project, () => socket))
      // Words on new files wait for their saves, not for a vault in trouble.
      tagPace.note(canSendTagCalls(path))
      const news = outboxNews(drained, 'waiting')
      if (news) tell(news)
    } catch (error) {
      tell(outboxFailed(error))
    } finally {
      drainingTags = false
    }
  }

  function send(): boolean {
    if (closed) return false
    gathering ??= setTimeout(() => {
      gathering = undefined
      drain(true)
    }, SERVICE_GATHER_MS).unref()
    return true
  }

  /** Out of the cloud's reach it may be unknown until the socket opens. */
  async function findTeam(): Promise<void> {
    const found = team ?? (await projectTeamOf(repository).catch(() => null))
    if (found === null || closed || team !== undefined) return
    team = found
    holdBoardBell(team, path, onNews)
  }

  async function opened(): Promise<void> {
    // The one before lacks what changed while no socket was open.
    const begun = tagJournal()
    journal = begun
    drain(true)
    void findTeam()
    void followOnOpen(path).catch(() => {})
    const refreshed = await refreshTags(tagIO(path, repository), localFiles(path)).catch(tagsFailed)
    if (refreshed.ok) begun.beginAt(refreshed.version)
    tell({ kind: 'open', ...howItWent(refreshed) })
  }

  async function presence(sessions: SaidSession[]): Promise<void> {
    said = sessions
    const post = await presencePost(project, sessions, presenceMost)
    // Something newer may have been said while the team's rule was asked for.
    if (!closed && said === sessions) socket.post(post)
  }

  /** What was too much leaves others with what they heard before, for as long as nothing else is said. */
  async function sayLess({ cap }: BellMessage): Promise<void> {
    if (typeof cap !== 'number' || cap >= presenceMost) return
    presenceMost = cap
    await presence(said)
  }

  async function heard(ring: BellMessage): Promise<void> {
    noteVerdictRing(path, ring)
    const kind = words(ring.kind)
    // The team's board has a bell of its own.
    if (kind === undefined || kind === 'threads') return
    if (kind === 'tags') journal.add(ring)
    if (kind === 'presence') noteNumbersHere(project, ring)
    if (kind === 'presence-refused') await sayLess(ring)
    const tags = await followRing(path, ring)
    tell({ kind, msg: ring, ...(tags && howItWent(tags)) })
    if (tags?.changed) tellLiveChanged(path)
  }

  const socket: Doorbell = openDoorbell({
    ...projectBell(repository),
    wanted: () => !closed,
    onOpen: () => void opened(),
    onMessage: heard,
  })
  const stopDraining = every(SERVICE_DRAIN_MS, drain)
  holdSend(path, send)
  // Saves that the project's other processes could not send are owed here, too.
  runtimeOf(path)
  armFollow(path)

  void findTeam()

  return {
    get open() {
      return socket.open
    },
    pending: () => pendingTagCalls(path),
    sent: () => ({ ...sendsOf(repository) }),
    send,
    tagsSince: version => (socket.open ? journal.since(version) : null),
    presence,
    close() {
      closed = true
      releaseSend(path, send)
      disarmFollow(path)
      stopDraining()
      clearTimeout(gathering)
      socket.close()
      if (team !== undefined) releaseBoardBell(team, path)
    },
  }
}

function howItWent({ changed, error }: Refreshed): Pick<RingNews, 'applied' | 'error'> {
  return { applied: changed, ...(error !== undefined && { error }) }
}

/** The vault numbers the agents of this machine when it tells of them. */
function noteNumbersHere({ repository, path }: ServiceProject, { machines, changed }: BellMessage): void {
  const told = [machines, changed].flatMap(list => asList(list).map(asFields))
  const here = told.filter(({ machine }) => machine === machineId())
  const sessions = here.flatMap(({ sessions }) => asList(sessions).map(asFields))
  noteAgentNumbers(
    repository,
    path,
    sessions.map(({ session, number }) => ({ session: String(session), number })),
  )
}

/** How many batches of tag calls went out on either way. */
type Sends = { socket: number; http: number }

const sends = new Map<string, Sends>()

function sendsOf(repository: string): Sends {
  let counted = sends.get(repository)
  if (!counted) sends.set(repository, (counted = { socket: 0, http: 0 }))
  return counted
}

/** A project's tags on the vault, whose changes go over its open socket: that answers sooner than a request. */
function socketTagIO({ path, repository }: ServiceProject, socket: () => Doorbell | undefined): TagIO {
  const io = tagIO(path, repository)
  return {
    ...io,
    async postTagCalls(calls) {
      const answers = await postOnSocket(repository, socket(), calls)
      if (answers) {
        sendsOf(repository).socket++
        return answers
      }
      sendsOf(repository).http++
      return io.postTagCalls(calls)
    },
  }
}

async function postOnSocket(
  repository: string,
  socket: Doorbell | undefined,
  calls: TagCall[],
): Promise<TagAnswer[] | BatchFailure | null> {
  const token = socket?.open ? await vaultJwt(repository).catch(() => null) : null
  const answer = token === null ? null : await socket!.ask({ v: 1, kind: 'tags', id: randomUUID(), token, calls })
  if (!answer) return null
  const { status, body } = answer
  if (!isStaleAnswer(status, JSON.stringify(body))) return tagAnswersOf(status, body)
  forgetVaultJwt(repository)
  return null
}

const SERVICE_JOURNAL_MAX = 2000

type TagChange = [path: string, state: unknown]
type TagsSince = { version: number; since: number; changes: TagChange[] }

/** The latest changes of a project's tags as its bell told them, for processes that know an earlier version. */
type TagJournal = {
  /** Takes a ring in; one that does not follow on what is known begins the journal anew. */
  add(ring: BellMessage): void
  /** Begins at a version of which all is known, unless the journal is already past it. */
  beginAt(version: number): void
  /** What changed after a version, or null when the journal does not know. */
  since(version: number): TagsSince | null
}

type Entry = { seq: number; prev: number; changes: TagChange[] }

export function tagJournal(): TagJournal {
  let base: number | undefined
  let entries: Entry[] = []
  const newest = () => entries.at(-1)?.seq ?? base

  function restart(version: number): void {
    base = version
    entries = []
  }

  return {
    add({ seq, prev, changes }) {
      const version = Number(seq)
      if (!Number.isInteger(version)) return
      const follows = newest() !== undefined && prev === newest()
      if (!follows || !Array.isArray(changes)) return restart(version)
      entries.push({ seq: version, prev: Number(prev), changes: changes as TagChange[] })
      if (entries.length > SERVICE_JOURNAL_MAX) base = entries.shift()!.seq
    },
    beginAt(version) {
      if (version >= (newest() ?? Number.NEGATIVE_INFINITY)) restart(version)
    },
    since(version) {
      const now = newest()
      if (base === undefined || now === undefined || version < base || version > now) return null
      const changes = entries.filter(({ prev }) => prev >= version).flatMap(entry => entry.changes)
      return { version: now, since: version, changes: [...new Map(changes)] }
    },
  }
}
