import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { WhyStopped } from '../../engine/output/why-stopped.ts'
import { DOT_IGNORE, ignoreText } from '../../never-share/never-share-list.ts'
import { addedAtEnd } from '../../rules/never-share-rules.ts'
import { keptTo } from '../files/file-at.ts'
import { dropTmp, moveInto, tmpIn } from '../files/scratch.ts'
import { movingCopy } from './moving-copy.ts'
import { pastNewName } from './past-new-name.ts'

/**
 * Makes a run that takes the copy to another save. Rules that were only added to the end of the never-share list, as an
 * earlier move does itself, are no edits to stop at: such a run is made again over the list as it was saved, and the
 * rules are put back after it.
 */
export async function pastAddedRules<Run extends { ok: boolean } & Pick<WhyStopped, 'edits'>>(
  root: string,
  run: () => Promise<Run>,
): Promise<Run> {
  const first = await pastNewName(root, run)
  if (first.ok || first.edits?.join() !== DOT_IGNORE) return first
  const scratch = tmpIn(root, 'rules')
  try {
    const saved = await keptTo(root, DOT_IGNORE, scratch)
    if (saved === 'failed') return first
    const text = saved === 'written' ? readFileSync(scratch, 'utf8') : ''
    if (!onlyAddsRules(text, ignoreText(root) ?? '')) return first
    return await movingCopy(root, () => {
      const list = join(root, DOT_IGNORE)
      if (saved === 'written') moveInto(scratch, list)
      else rmSync(list)
      return pastNewName(root, run)
    })
  } finally {
    dropTmp(scratch)
  }
}

/** Whether a never-share list is the saved one with further rules at its end, and nothing else. */
export function onlyAddsRules(saved: string, list: string): boolean {
  const added = addedAtEnd(saved, list)
  return added !== undefined && !/^\s*[#!]/m.test(added)
}
