/*
 * Collects an author's posts from a board and, when asked from a project folder, adds the saves,
 * claims and last sighting that go with them. The board is read first because the rest depends on
 * its answer: the matched name and number pick the claims and the sighting, and the sessions in
 * the returned entries pick the saves. The first refusal on the way is returned as the whole
 * answer.
 */
import { words } from '../../base/json-of.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { agentStable, sameAgent } from '../../install/agent-names.ts'
import { boardFetch, fieldsAnswered } from '../cloud/team-requests.ts'
import { getHistoryWindowQuiet } from '../history/history.ts'
import { type PostedEntry, plainPosted, postsIn } from './board-records.ts'
import { type ClaimRecord, projectClaims } from './claims.ts'
import { type LastSeen, projectSeen, SEEN_WINDOW } from './last-seen.ts'
import { onProjectBoard, teamBoard } from './team-board.ts'
import type { ReadOptions } from './thread-read.ts'

/** What somebody wrote on a whole board; for an agent, also what else it did in the project. */
type ByAuthor = {
  ok: true
  /** The name as the board matched it, and the agent's number. */
  by: string
  number?: number
  entries: PostedEntry[]
  more: boolean
  /**
   * Goes back in as the `before` option to read the next page.
   */
  before?: string
  saves: AuthorSave[]
  claims: ClaimRecord[]
  lastSeen: LastSeen | null
}
type AuthorSave = {
  number: number
  signature: string
  message: string
  date: string
  branch?: string
  session: string
}

/**
 * Saves are looked up for the sessions on the page just read, so another `limit` or `before` can
 * change them too.
 */
export async function threadBy(folder: string, name: string, options: ReadOptions = {}): Promise<ByAuthor | Refused> {
  const asked = await onProjectBoard(folder, {})
  if (!asked.ok) return asked
  const read = await boardByCore(asked.team, name, options)
  if (!read.ok) return read
  const claims = await projectClaims(folder)
  if (!claims.ok) return claims
  const seen = await projectSeen(folder, agentStable(read.by))
  if (!seen.ok) return seen
  return {
    ...read,
    saves: await savesOf(folder, sessionsIn(read.entries)),
    claims: claims.claims.filter(claim => isTheirs(claim, read)),
    lastSeen: seen.seen[0] ?? null,
  }
}

/**
 * Has no project folder to look in, so `saves`, `claims` and `lastSeen` stay empty here whatever
 * the agent did.
 */
export async function teamThreadBy(team: string, name: string, options: ReadOptions = {}): Promise<ByAuthor | Refused> {
  const board = teamBoard(team)
  return board.ok ? boardByCore(team, name, options) : board
}

async function boardByCore(
  team: string,
  name: string,
  { before, limit, hidden }: ReadOptions,
): Promise<ByAuthor | Refused> {
  const asked = name.trim()
  // Counted after trimming: 80 characters pass, while 81 or only spaces are refused before any
  // request.
  if (asked === '' || asked.length > 80) {
    return refused(
      "--by takes an author's name, as a thread entry shows it (an agent's like amber-otter-3f2, or its number, #554 or Ovrin#554, or a person's)",
    )
  }
  const query = new URLSearchParams({ by: asked })
  if (before !== undefined) query.set('before', before)
  // Compared with undefined, so a limit of 0 is sent as well.
  if (limit !== undefined) query.set('limit', String(limit))
  if (hidden) query.set('hidden', '1')
  const read = await fieldsAnswered(boardFetch(team, { query }))
  if (!read.ok) return read
  // `next` avoids a clash with the `before` that was asked for.
  const { by, number, entries, more, before: next } = read.said
  return {
    ok: true,
    by: words(by) ?? asked,
    ...(typeof number === 'number' && { number }),
    entries: postsIn(entries).map(plainPosted),
    more: more === true,
    ...(typeof next === 'string' && { before: next }),
    saves: [],
    claims: [],
    lastSeen: null,
  }
}

/** The sessions of the agents that wrote these entries, each with its client. */
function sessionsIn(entries: PostedEntry[]): Set<string> {
  const agents = entries.map(({ entry }) => entry.author).filter(({ kind, session }) => kind === 'agent' && session)
  // A missing client becomes '', giving ':s1' for session s1. savesOf must build its key in just
  // the same way, or no save would match.
  return new Set(agents.map(({ client = '', session }) => `${client}:${session}`))
}

async function savesOf(folder: string, sessions: Set<string>): Promise<AuthorSave[]> {
  if (sessions.size === 0) return []
  // A history that cannot be read costs the saves, not the posts: the answer then has an empty
  // list.
  const window = await getHistoryWindowQuiet(folder, 'all', SEEN_WINDOW).catch(() => null)
  return (window?.rows ?? [])
    .filter(({ by, agent = '', agentSession }) => by === 'agent' && sessions.has(`${agent}:${agentSession}`))
    .map(({ version, signature, message, date, branch, agentSession }) => ({
      number: version,
      signature,
      message,
      date,
      ...(branch && { branch }),
      session: agentSession!,
    }))
}

function isTheirs(claim: ClaimRecord, { by, number }: ByAuthor): boolean {
  // A name alone is enough only when the board gave no number. With number 554, a claim under the
  // same name but with number 12, or with none, is left out.
  return claim.kind === 'agent' && sameAgent(claim.name ?? '', by) && (number === undefined || claim.number === number)
}
