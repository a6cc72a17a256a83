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
import type { PostedEntry } from '../team/board-records.ts'
import { type NewsOrder, orderFirst, parseNewsFirst } from '../team/news-order.ts'
import type { AgentEvent } from './agent-event.ts'

export const NEWS_FIRST_FILE = 'news-first.json'
const SESSIONS_MOST = 500

/** What comes first in the news: for the whole machine, and for single sessions, the latest last. */
type NewsFirst = { v: 1; default?: NewsOrder; sessions?: Record<string, NewsOrder> }

/** What a session's news begin with: its own wish, else the machine's. */
export function newsFirstFor(agent: string, session: string): NewsOrder | null {
  const { sessions = {}, default: usual } = readNewsFirst()
  const key = `${agent}:${session}`
  return (Object.hasOwn(sessions, key) ? sessions[key] : usual) ?? null
}

/** Sets that for the agent's session that runs this process, or else for the machine; null takes it back. */
export function setNewsFirst(
  text: string | null,
): { ok: true; scope: 'session' | 'machine'; first: NewsOrder | null } | Refused {
  const parsed = text === null ? { first: null } : parseNewsFirst(text)
  if ('error' in parsed && parsed.error !== undefined) return refused(parsed.error)
  const { first } = parsed as { first: NewsOrder | null }
  const [agent, session] = [detectedAgent(), sessionOf()]
  const key = agent && session ? `${agent}:${session}` : null
  mkdirSync(dirname(newsFirstFile()), { recursive: true })
  withFileLock(newsFirstFile(), () => {
    const kept = readNewsFirst()
    replaceFile(newsFirstFile(), JSON.stringify(key ? withSession(kept, key, first) : withUsual(kept, first)))
  })
  return { ok: true, scope: key ? 'session' : 'machine', first }
}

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

/** Puts those posts first that the session, or this machine, wants to hear first. */
export async function postsInOrder(
  root: string,
  { client, session }: AgentEvent,
  editing: string[],
): Promise<(entries: PostedEntry[]) => PostedEntry[]> {
  const order = newsFirstFor(client, session)
  if (!order) return entries => entries
  const branch = order.includes('branch') ? await branchIdOf(root) : null
  return entries => orderFirst(entries, order, { editing, branch })
}
