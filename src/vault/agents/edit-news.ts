import { join } from 'node:path'
import { pathKey } from '../../install/path-key.ts'
import { quotedEntry, saidName, saveWho, tagWords } from '../team/agent-text.ts'
import type { ProjectNews } from '../team/since-feed.ts'
import type { AgentSession, HookContext } from './agent-session.ts'
import { hookSince } from './hook-since.ts'
import type { AgentEvent } from './hook-talk.ts'
import { othersPosts } from './news-for.ts'
import { sameRel } from './project-paths.ts'

/** A line, and the fact behind it, which is told once however its words change. */
export type Standing = { line: string; fact: string }

/** What makes a file that is being edited not only the agent's own. */
export async function editNews(
  root: string,
  path: string,
  event: AgentEvent,
  { sessions, rings }: HookContext,
): Promise<Standing[]> {
  const editing = alsoEditing(join(root, path), saidName(path), sessions).map(asItStands)
  const news = await hookSince(root, rings?.(root) ?? null)
  if (!news.ok) return editing
  const change = news.files.find(file => sameRel(file.path, path))
  const posts = othersPosts(news, event, sessions).filter(
    ({ thread: { label } }) => label !== undefined && sameRel(label, path),
  )
  const tags = news.tags.filter(change => sameRel(change.path, path) && !change.removed)
  const tagged = tags.map(change => `- its tags changed: ${tagWords(change)}`)
  const said = [...posts.toReversed().map(quotedEntry), ...tagged].map(asItStands)
  return [...editing, ...(change ? [changeOnVault(path, change.action, news)] : []), ...said]
}

function asItStands(line: string): Standing {
  return { line, fact: line }
}

/** Later saves that touch other files make no news of it; one that changes it again is told by the project's news. */
function changeOnVault(path: string, action: string, { saves, since }: ProjectNews): Standing {
  const what = `${saidName(path)} was ${/^del/i.test(action) ? 'deleted' : 'changed'} on the vault`
  // Of several saves nothing tells which one changed the file.
  const [save, ...more] = saves
  const by = more.length > 0 ? `one or more of ${saves.length} saves` : save && `save ${save.number} (${saveWho(save)})`
  return {
    line: `- ${what} by ${by ?? 'a save'}, which this copy has not synced: \`quarn pull\` before going further, or both versions are kept`,
    fact: `${what} after save ${since.number}`,
  }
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
