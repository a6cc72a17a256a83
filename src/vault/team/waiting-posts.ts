import { tagsRoot } from '../projects/hosted-project.ts'
import { said } from './news-lines.ts'
import { type Drained, drainThreadSpool, pendingThreadCalls, threadCallsOfOthers } from './outbox.ts'
import { boardAt } from './team-board.ts'

/** Sends the posts that wait for the board of a project's team; null when none does. */
export async function sendWaitingPosts(folder: string): Promise<Drained | null> {
  const project = tagsRoot(folder)
  const board = project.ok ? await boardAt(project) : project
  if (!board.ok || pendingThreadCalls(board.dir) === 0) return null
  return drainThreadSpool(board.dir, board.team)
}

/** Tells of posts that were written here by another account than the one signed in. */
export async function othersPostsWait(folder: string): Promise<string | undefined> {
  const project = tagsRoot(folder)
  const board = project.ok ? await boardAt(project) : project
  const count = board.ok ? threadCallsOfOthers(board.dir) : 0
  if (count === 0) return undefined
  const posts = count === 1 ? '1 post waits' : `${count} posts wait`
  return `${posts} on this computer for another account: nothing of that goes out before it is signed in here again`
}

/**
 * Tells the writer of posts that waited which of them the board did not take, with their texts, as an agent's is
 * kept nowhere else now, and whether any wait on.
 */
export function postsNotSent({ dropped, refused, left, offline }: Drained): string[] {
  const told = dropped.map(({ call, error }) => `a post that waited was refused (${said(error)}): "${said(call.text)}"`)
  const why = offline
    ? 'the vault cannot be reached'
    : refused.length > dropped.length
      ? said(refused.at(-1))
      : undefined
  const posts = left === 1 ? '1 post waits' : `${left} posts wait`
  return why ? [...told, `${posts} on this computer: ${why}`] : told
}
