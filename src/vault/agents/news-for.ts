import { within } from '../../base/within.ts'
import { agentName } from '../../install/agent-names.ts'
import { quotedEntry, sinceLines } from '../team/agent-text.ts'
import type { PostedEntry } from '../team/board-records.ts'
import type { ProjectNews } from '../team/since-feed.ts'
import type { HookContext } from './agent-session.ts'
import { HOOK_WAIT_MS, type HookFeed, hookFeed, isCurrent, type LoggedNews, pumpFeed } from './hook-feed.ts'
import type { AgentEvent } from './hook-talk.ts'
import { postsInOrder } from './posts-in-order.ts'
import { pathUnder, projectRelKey } from './project-paths.ts'
import { sessionOfSave } from './saves-made-here.ts'

/** What others did since a session's last action, as far as it concerns files that the session touched. */
export async function newsFor(root: string, event: AgentEvent, { own, rings }: HookContext): Promise<string[]> {
  if (!own || !rings) return []
  const feed = hookFeed(root)
  feed.usedAt = Date.now()
  feed.want = Math.max(feed.want, rings(root))
  if (own.seq === undefined) {
    await within(pumpFeed(root, feed), HOOK_WAIT_MS)
    // Nobody hears what moved before they came.
    own.seq ??= feed.seq
    return []
  }
  if (!isCurrent(feed)) {
    const reading = pumpFeed(root, feed)
    // A reading that only waits for its turn brings its news to a later event.
    if (!feed.cursor || !feed.folding) await within(reading, HOOK_WAIT_MS)
  }
  const [taken, areLost] = takeNews(feed, own as { seq: number })
  if (taken.length === 0) return []
  const touched = own.touched.flatMap(file => pathUnder(root, file) ?? [])
  const keys = new Set(touched.map(projectRelKey))
  const ordered = await postsInOrder(root, event, touched)
  const lines = taken.flatMap(entry =>
    sinceLines(othersNews(entry, event, own.told), path => keys.has(projectRelKey(path)), ordered),
  )
  return areLost ? ['- more moved than is kept here: `quarn since` for all of it', ...lines] : lines
}

/** Moves the session on to the end of the log: whatever else happens, it hears each entry once. */
function takeNews(feed: HookFeed, own: { seq: number }): [taken: LoggedNews[], areLost: boolean] {
  const { seq } = own
  if (feed.seq <= seq) return [[], false]
  own.seq = feed.seq
  return [feed.log.filter(entry => entry.seq > seq), seq + 1 < feed.from]
}

/** The news without what the session did itself, and without posts that it has heard in another way. */
function othersNews({ news, madeHere }: LoggedNews, { client, session }: AgentEvent, told: string[] = []): ProjectNews {
  const saves = news.saves.filter(save => !madeHere.has(save.signature) && sessionOfSave(save) !== session)
  const name = agentName(client, session)
  const isOwnPost = ({ entry: { author } }: PostedEntry) =>
    author.kind === 'agent' && (author.session ? author.session === session : author.name === name)
  const entries = news.threads.entries.filter(posted => !isOwnPost(posted) && !told.includes(quotedEntry(posted)))
  return {
    ...news,
    saves,
    files: saves.length > 0 ? news.files : [],
    threads: { ...news.threads, entries },
  }
}
