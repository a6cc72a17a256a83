import { branchIdOf } from '../history/position.ts'
import type { PostedEntry } from '../team/board-records.ts'
import { orderFirst } from '../team/news-order.ts'
import type { AgentEvent } from './agent-event.ts'
import { newsFirstFor } from './news-first.ts'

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
