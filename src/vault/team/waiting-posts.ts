import { tagsRoot } from '../projects/hosted-project.ts'
import { said } from './agent-text.ts'
import { type Drained, drainThreadSpool, pendingThreadCalls } from './outbox.ts'
import { boardAt } from './team-board.ts'

/** Sends the posts that wait for the board of a project's team; null when none does. */
export async function sendWaitingPosts(folder: string): Promise<Drained | null> {
  const project = tagsRoot(folder)
  const board = project.ok ? await boardAt(project) : project
  if (!board.ok || pendingThreadCalls(board.dir) === 0) return null
  return drainThreadSpool(board.dir, board.team)
}

/** Tells the writer of posts that waited what the board did not take, with the text, as it is kept nowhere else now. */
export function refusedPosts({ dropped, refused }: Drained): string[] {
  const told = dropped.map(({ call, error }) => `a post that waited was refused (${said(error)}): "${said(call.text)}"`)
  const whole = refused.length > dropped.length ? [`posts wait on this computer: ${said(refused.at(-1))}`] : []
  return [...told, ...whole]
}
