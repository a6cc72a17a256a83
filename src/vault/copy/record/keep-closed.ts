import { shellWord } from '../../../base/shell-word.ts'
import { isMineId } from '../../../install/author.ts'
import { readPositionNow } from '../../history/position.ts'
import { holdOpened } from '../../never-share/hold-opened.ts'
import { DOT_IGNORE } from '../../never-share/ignore-file.ts'
import { lastMakerOf } from './save-maker.ts'

/**
 * After others' saves have come: what their never-share list lets through, and the one before did not, stays home until its
 * own person shares it.
 */
export async function keepClosed(root: string, before: readonly string[] | null): Promise<void> {
  const opened = before ? await holdOpened(root, before, () => isOwnList(root)) : []
  if (opened.length === 0) return
  const [first] = opened
  const others = opened.length > 1 ? ` and ${opened.length - 1} more` : ''
  console.warn(
    `[never-share] ${root}: others took ${first}${others} off the never-share list; yours stays out of saves until you save it by name: quarn commit ${shellWord(first!)}`,
  )
}

/** The person may have opened it themself, on another computer. */
async function isOwnList(root: string): Promise<boolean> {
  const save = (await readPositionNow(root))?.revision
  return save !== undefined && isMineId((await lastMakerOf(root, DOT_IGNORE, save))?.whoId)
}
