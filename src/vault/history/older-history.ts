import { localTime } from '../../base/times.ts'
import { projectOf, projectsNow } from '../projects/projects-file.ts'
import { readPosition } from './position.ts'
import { saveAt } from './save-named.ts'
import { unsentBranches } from './unsent-branches.ts'

/**
 * Tells whoever found nothing to send that saves are gone which were made here and never sent: an older history took the place
 * of theirs, as from a backup. Nothing of it shows but that saves wait to be sent, and none is there.
 */
export async function olderHistoryWords(root: string): Promise<string | undefined> {
  const { unpushedAt, pendingVerdict } = projectOf(projectsNow(), root) ?? {}
  if (unpushedAt === undefined || pendingVerdict) return undefined
  const position = await readPosition(root)
  const newest = position?.tip ? await saveAt(root, position.tip) : undefined
  // One that was sent just before its process died is still here.
  if (!newest || Date.parse(newest.date) >= unpushedAt) return undefined
  if ((await unsentBranches(root)).length > 0) return undefined
  const since = localTime(unpushedAt)
  return `an older history lies in this folder, as after a backup was put back: it lacks what was saved since ${since} and not sent. Another copy of its .quarn folder may have that`
}
