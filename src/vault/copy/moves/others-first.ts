import { readPosition } from '../../history/position.ts'
import { isPublished } from '../../projects/projects-file.ts'
import { vaultAnswersSoon } from '../../projects/wait-for-cloud.ts'
import { holdingCopy } from '../../turns/holding-copy.ts'
import { liveSwaps } from '../clashes/beside/swaps-record.ts'
import type { SetAsideRun } from '../files/set-aside.ts'
import { keepEditsAside, undoEdits } from '../files/undo-edits.ts'
import { SAVE_FIRST } from '../files/unsaved-edits.ts'
import { MOVE_AWAY } from '../transfer/files-in-the-way.ts'
import { syncNow } from './pull.ts'

type OthersGot = {
  /** Why their saves could not come. */
  error?: string | undefined
  setAside?: SetAsideRun | undefined
  /** Tells of other files that were in their way. */
  aside?: string | undefined
}

/**
 * Gets what others have sent, for whoever is about to save and send an earlier text in its place: the two would clash, and
 * everybody would go on seeing theirs. Edits of the file that is to be another one go aside. Only what is unsaved here stops
 * it: the rest comes to light when that is sent.
 */
export async function getOthersFirst(root: string, file?: string): Promise<OthersGot> {
  const position = await readPosition(root)
  if (!isPublished(root) && position?.tip === position?.revision) return {}
  if (isPublished(root) && !(await vaultAnswersSoon(root))) return {}
  const got = await getThem(root)
  if (!got.error || file === undefined || liveSwaps(root).paths[file]?.at !== undefined) return got
  const edits = await holdingCopy(root, () => undoEdits(root, [file]))
  if (!edits?.run) return got
  const again = await getThem(root)
  return { ...again, setAside: again.error ? edits.putBack() : await keepEditsAside(root, edits.run) }
}

async function getThem(root: string): Promise<OthersGot> {
  const { error, aside } = await syncNow(root)
  const isInTheWay = [SAVE_FIRST, MOVE_AWAY].some(words => error?.startsWith(words))
  return { ...(isInTheWay && { error }), ...(aside && { aside }) }
}
