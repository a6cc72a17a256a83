/*
 * Keeps, in one JSON file, which posts a reader wants at the top of the news, and sorts posts by
 * it. Typed text is parsed into a list of criteria and stored for the running agent session or for
 * the machine; later the session's list, or failing that the machine's, is looked up and turned
 * into a ranking. Null means no wish at all, while an empty list is a wish for the usual order,
 * and the two must stay distinct.
 */
import { mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { withFileLock } from '../../base/file-lock.ts'
import { readFields } from '../../base/json-file.ts'
import { asFields } from '../../base/json-of.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { replaceFile } from '../../base/replace-file.ts'
import { detectedAgent, sessionOf } from '../../install/detected-agent.ts'
import { vaultHost } from '../../install/vault-host.ts'
import { branchIdOf } from '../history/position.ts'
import type { PostedEntry } from './board-records.ts'

export const NEWS_FIRST_FILE = 'news-first.json'
const SESSIONS_MOST = 500

/** What comes first in the news: for the whole machine, and for single sessions, the latest last. */
type NewsFirst = { v: 1; default?: NewsOrder; sessions?: Record<string, NewsOrder> }

/** What a session's news begin with: its own wish, else the machine's. */
export function newsFirstFor(agent: string, session: string): NewsOrder | null {
  // An empty list stored for the session still wins over the machine's, because the test is for
  // the key and not for its content.
  const { sessions = {}, default: usual } = readNewsFirst()
  const key = `${agent}:${session}`
  return (Object.hasOwn(sessions, key) ? sessions[key] : usual) ?? null
}

/** Sets that for the agent's session that runs this process, or else for the machine; null takes it back. */
export function setNewsFirst(
  text: string | null,
): { ok: true; scope: 'session' | 'machine'; first: NewsOrder | null } | Refused {
  // Parsing comes before the folder and the lock, so a mistyped order leaves the stored one
  // untouched.
  const parsed = text === null ? { first: null } : parseNewsFirst(text)
  if ('error' in parsed && parsed.error !== undefined) return refused(parsed.error)
  const { first } = parsed as { first: NewsOrder | null }
  const [agent, session] = [detectedAgent(), sessionOf()]
  // Both parts are needed to name a session; with one missing, the order is set for the whole
  // machine.
  const key = agent && session ? `${agent}:${session}` : null
  mkdirSync(dirname(newsFirstFile()), { recursive: true })
  // The file is read again inside the lock, since the whole of it is rewritten: a copy read
  // earlier could undo what another process has just set.
  withFileLock(newsFirstFile(), () => {
    const kept = readNewsFirst()
    replaceFile(newsFirstFile(), JSON.stringify(key ? withSession(kept, key, first) : withUsual(kept, first)))
  })
  return { ok: true, scope: key ? 'session' : 'machine', first }
}

/**
 * Malformed orders are dropped one by one, but a version other than 1 reads as nothing set, and
 * the next setting then replaces the whole content.
 */
export function readNewsFirst(): NewsFirst {
  const read = readFields(newsFirstFile())
  if (read.v !== 1) return { v: 1 }
  const sessions = Object.entries(asFields(read.sessions)).filter(([, order]) => isOrder(order))
  return {
    v: 1,
    ...(isOrder(read.default) && { default: read.default }),
    ...(sessions.length > 0 && { sessions: Object.fromEntries(sessions) as Record<string, NewsOrder> }),
  }
}

/**
 * The key is taken out and appended again, so the sessions stay sorted by when they were last set
 * and the cut drops the oldest. Keys contain a colon, so none is an integer key that an object
 * would list out of turn.
 */
function withSession(kept: NewsFirst, key: string, first: NewsOrder | null): NewsFirst {
  const others = Object.entries(kept.sessions ?? {}).filter(([other]) => other !== key)
  const sessions = first ? [...others, [key, first] as const] : others
  return { ...kept, sessions: Object.fromEntries(sessions.slice(-SESSIONS_MOST)) }
}

function withUsual({ default: _, ...kept }: NewsFirst, first: NewsOrder | null): NewsFirst {
  return first ? { ...kept, default: first } : kept
}

function isOrder(value: unknown): value is NewsOrder {
  return Array.isArray(value) && value.every(criterion => typeof criterion === 'string')
}

function newsFirstFile(): string {
  return join(vaultHost().userDataDir(), NEWS_FIRST_FILE)
}

const CRITERIA_MOST = 10
const AUTHOR = /^author:([\w .:@-]{1,80})$/i

/** What is to come first in the news, in order: "editing", "branch" or "author:<name>". */
export type NewsOrder = string[]

/** An order as people type it, with commas. */
export function parseNewsFirst(text: string): { first: NewsOrder; error?: undefined } | { error: string } {
  // Empty pieces are skipped, so "branch,,editing" gives two criteria and "," gives none, which is
  // a valid order.
  const pieces = text
    .split(',')
    .map(piece => piece.trim())
    .filter(piece => piece !== '')
  const first: NewsOrder = []
  for (const piece of pieces) {
    const author = AUTHOR.exec(piece)?.[1]?.trim()
    if (/^(?:editing|branch)$/i.test(piece)) first.push(piece.toLowerCase())
    else if (author) first.push(`author:${author}`)
    else {
      const error = `"${piece}" is not something to put first: editing, branch, or author:<name> (comma separated, in order)`
      return { error }
    }
  }
  return first.length > CRITERIA_MOST ? { error: 'at most ten, in order' } : { first }
}

/** Puts those posts first that the session, or this machine, wants to hear first. */
export async function postsInOrder(
  root: string,
  { client, session }: { client: string; session: string },
  editing: string[],
): Promise<(entries: PostedEntry[]) => PostedEntry[]> {
  // The lookups are done once here, so the function handed back can sort without waiting. The
  // branch is read only when the order asks for it.
  const order = newsFirstFor(client, session)
  if (!order) return entries => entries
  const branch = order.includes('branch') ? await branchIdOf(root) : null
  return entries => orderFirst(entries, order, { editing, branch })
}

/** Board entries with those first that the order names; the others keep theirs. */
export function orderFirst<Posted extends PostedEntry>(
  entries: Posted[],
  order: NewsOrder | null,
  { editing, branch }: { editing: readonly string[]; branch: string | null },
): Posted[] {
  if (!order?.length) return entries
  const edited = editing.map(path => path.toLowerCase())
  // A post's rank is the position of the first criterion it meets: with "branch, author:Ann",
  // Ann's post on this branch gets 0, her post elsewhere 1, and a stranger's elsewhere 2.
  const meets = (posted: Posted) => (criterion: string) => {
    if (criterion === 'editing') return isOnEdited(posted, edited)
    const { author, branch: written } = posted.entry
    if (criterion === 'branch') return !!branch && written?.id?.toLowerCase() === branch.toLowerCase()
    return author?.name?.toLowerCase() === criterion.slice('author:'.length).toLowerCase()
  }
  const ranked = entries.map(posted => {
    const rank = order.findIndex(meets(posted))
    return { posted, rank: rank < 0 ? order.length : rank }
  })
  return ranked.sort((a, b) => a.rank - b.rank).map(({ posted }) => posted)
}

/**
 * The slash at the end keeps a thread on folder `src` from matching `src2/a.ts`, while `src/a.ts`
 * matches.
 */
function isOnEdited({ thread }: PostedEntry, edited: string[]): boolean {
  const label = thread.label?.toLowerCase()
  if (!label || (thread.level !== 'file' && thread.level !== 'folder')) return false
  const folder = `${label.replace(/\/$/, '')}/`
  return edited.some(path => path === label || (thread.level === 'folder' && path.startsWith(folder)))
}
