import { shellWord } from '../../../base/shell-word.ts'
import { refreshIncoming } from '../../history/incoming.ts'
import { isPublished } from '../../projects/projects-file.ts'
import { isWithin } from '../../rules/path-in-project.ts'
import { howItStands } from './how-it-stands.ts'

export const MERGE_FIRST = 'a merge is waiting: end it first (`quarn resolve`)'

type About = {
  /** The files and folders that it is about: neither may be in two versions. */
  paths?: readonly string[]
  /** It would be done to others' newer saves, too, which this copy lacks. */
  needsNewest?: boolean
  /** On an older save it is done to the newest one all the same. */
  mayBeOlder?: boolean
}

/**
 * Why something that can't be undone is not to begin in a copy now: half of it would be done to what its person has yet to
 * decide about. Undefined when it may begin.
 */
export async function unsettledWords(
  root: string,
  { paths = [], needsNewest, mayBeOlder }: About = {},
): Promise<string | undefined> {
  const { merge, older, clashes } = await howItStands(root, 'merge', 'older', 'clashes')
  if (merge) return MERGE_FIRST
  if (older && !mayBeOlder) return `this copy is on an older save, #${older.on}: get the newest first (\`quarn pull\`)`
  const isMeant = (clash: string) => paths.some(path => isWithin(clash, path))
  const clash = clashes.find(isMeant)
  if (clash !== undefined)
    return `settle the two versions of ${clash} first (\`quarn resolve kept|other|both ${shellWord(clash)}\`)`
  if (!needsNewest || !isPublished(root)) return undefined
  const { ok, ...told } = await refreshIncoming(root)
  const isBehind = 'incoming' in told && told.incoming.length > 0
  return ok && isBehind ? 'others have sent more: get that first (`quarn pull`)' : undefined
}
