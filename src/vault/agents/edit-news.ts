import { join } from 'node:path'
import { isInFolder, pathKey } from '../../install/path-key.ts'
import { claimLine } from '../team/claims.ts'
import { quotedEntry, saidName, saveWho, tagLine } from '../team/news-lines.ts'
import type { AgentEvent } from './agent-event.ts'
import type { AgentSession, HookContext } from './agent-session.ts'
import { othersPosts } from './news-since-last-action.ts'
import { asHeardBy } from './own-names.ts'
import { sameRel } from './project-paths.ts'
import { hookSince } from './read-news.ts'

/** What makes a file that is being edited not only the agent's own. */
export async function editNews(
  root: string,
  path: string,
  event: AgentEvent,
  { sessions, rings }: HookContext,
): Promise<string[]> {
  const lines = alsoEditing(join(root, path), saidName(path), sessions)
  const news = await hookSince(root, rings?.(root) ?? null)
  if (!news.ok) return lines
  const change = news.files.find(file => sameRel(file.path, path))
  if (change) {
    const what = /^del/i.test(change.action) ? 'deleted' : 'changed'
    // Of several saves nothing tells which one changed the file.
    const [save, ...more] = news.saves
    const one = save && more.length === 0 ? ` by save ${save.number} (${saveWho(save)})` : ''
    const by = more.length > 0 ? ` by one of ${news.saves.length} saves` : one
    lines.push(
      `- ${saidName(path)} was ${what} on the vault${by}, which this copy has not synced: \`quarn pull\` before going further, or both versions are kept`,
    )
  }
  const claims = news.claims
    // No bell rings when one lapses.
    .filter(({ ticket, lapses }) => lapses > Date.now() && isInFolder(join(root, path), join(root, ticket)))
    .map(claim => asHeardBy(event, claim, sessions))
  lines.push(...claims.filter(({ mine }) => !mine).map(claim => `- it is claimed: ${claimLine(claim)}`))
  const posts = othersPosts(news, event, sessions).filter(
    ({ thread: { label } }) => label !== undefined && sameRel(label, path),
  )
  const tags = news.tags.filter(change => sameRel(change.path, path) && !change.removed)
  return [...lines, ...posts.toReversed().map(quotedEntry), ...tags.map(tagLine)]
}

/** A line on how a file stands, without what changes with each save of other files, and as a claim is renewed. */
export function gistOf(line: string): string {
  return line
    .replace(/ on the vault by .*(?=, which this copy has not synced: )/, ' on the vault')
    .replace(/(?<=^- it is claimed: .*), until .* unless renewed$/, '')
}

function alsoEditing(file: string, name: string, sessions: AgentSession[]): string[] {
  const key = pathKey(file)
  const counts = new Map<string, { client: string; status: string; count: number }>()
  for (const { client, status } of sessions.filter(({ files }) => files.some(other => pathKey(other) === key))) {
    const pair = `${client}\n${status}`
    counts.set(pair, { client, status, count: (counts.get(pair)?.count ?? 0) + 1 })
  }
  return [...counts.values()].map(({ client, status, count }) =>
    count === 1
      ? `- another ${client} session on this machine (${status}) is editing ${name} too`
      : `- ${count} other ${client} sessions on this machine (${status}) are editing ${name} too`,
  )
}
