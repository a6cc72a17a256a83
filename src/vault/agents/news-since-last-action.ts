import { within } from '../../base/within.ts'
import type { PostedEntry } from '../team/board-records.ts'
import { postsInOrder } from '../team/news-first.ts'
import { quotedEntry, sinceLines, tagLine } from '../team/news-lines.ts'
import type { ProjectNews } from '../team/since.ts'
import type { AgentEvent } from './agent-event.ts'
import { type AgentSession, type HookContext, ownNames, type SessionFiles } from './agent-session.ts'
import {
  HOOK_WAIT_MS,
  type HookFeed,
  hookFeed,
  isCurrent,
  type LoggedNews,
  pumpFeed,
  sessionOfSave,
} from './news-feed.ts'
import { pathUnder, projectRelKey } from './project-paths.ts'

/** What others did since a session's last action, as far as it concerns files that the session touched. */
export async function newsFor(
  root: string,
  event: AgentEvent,
  { sessions, own, rings }: HookContext,
): Promise<string[]> {
  if (!own || !rings) return []
  const feed = hookFeed(root)
  feed.usedAt = Date.now()
  feed.want = Math.max(feed.want, rings(root))
  if (!feed.heard.has(own)) {
    await within(pumpFeed(root, feed), HOOK_WAIT_MS)
    // Nobody hears what moved before they came.
    if (!feed.heard.has(own)) feed.heard.set(own, feed.seq)
    return []
  }
  if (!isCurrent(feed)) {
    const reading = pumpFeed(root, feed)
    // A reading that only waits for its turn brings its news to a later event.
    if (!feed.cursor || !feed.folding) await within(reading, HOOK_WAIT_MS)
  }
  const [taken, areLost] = takeNews(feed, own)
  if (taken.length === 0) return []
  const touched = own.touched.flatMap(file => pathUnder(root, file) ?? [])
  const keys = new Set(touched.map(projectRelKey))
  const ordered = await postsInOrder(root, event, touched)
  const lines = taken.flatMap(entry => {
    const entries = othersPosts(entry.news, event, sessions).filter(post => !own.told?.includes(quotedEntry(post)))
    const tags = entry.news.tags.filter(change => !isLastHeard(tagLine(change), own.told))
    const news = { ...othersSaves(entry, event), tags, threads: { entries } }
    return sinceLines(news, path => keys.has(projectRelKey(path)), ordered)
  })
  return areLost ? ['- more moved than is kept here: `quarn since` for all of it', ...lines] : lines
}

/** Whether this is what the session heard last of the tags there. */
function isLastHeard(line: string, told: string[] = []): boolean {
  const about = line.slice(0, line.indexOf(': ') + 1)
  return told.findLast(other => other.startsWith(about)) === line
}

/** Moves the session on to the end of the log: whatever else happens, it hears each entry once. */
function takeNews(feed: HookFeed, own: SessionFiles): [taken: LoggedNews[], areLost: boolean] {
  const seq = feed.heard.get(own) ?? feed.seq
  if (feed.seq <= seq) return [[], false]
  feed.heard.set(own, feed.seq)
  return [feed.log.filter(entry => entry.seq > seq), seq + 1 < feed.from]
}

/** The news without the saves that the session made itself. */
function othersSaves({ news, madeHere }: LoggedNews, { session }: AgentEvent): ProjectNews & { madeHereToo: boolean } {
  const saves = news.saves.filter(save => !madeHere.has(save.signature) && sessionOfSave(save) !== session)
  return { ...news, saves, files: saves.length > 0 ? news.files : [], madeHereToo: saves.length < news.saves.length }
}

/** The posts that a session did not write itself. */
export function othersPosts({ threads }: ProjectNews, event: AgentEvent, sessions: AgentSession[]): PostedEntry[] {
  const { session } = event
  const names = ownNames(event, sessions)
  return threads.entries.filter(({ entry: { author } }) => {
    if (author.kind !== 'agent') return true
    return author.session ? author.session !== session : !names.includes(author.name ?? '')
  })
}
