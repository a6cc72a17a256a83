import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { replaceFile } from '../../../base/replace-file.ts'
import type { WhyStopped } from '../../engine/output/why-stopped.ts'
import { keepingHome, keepNeverShare, noteMovingRules } from '../../never-share/keep-never-share.ts'
import { DOT_IGNORE, ignoreText, neverShareLines } from '../../never-share/never-share-list.ts'
import { MANIFEST_FILE, onlyNames } from '../../projects/manifest.ts'
import { onlyAddsRules } from '../../rules/never-share-rules.ts'
import { keptTo } from '../files/file-at.ts'
import { dropTmp, moveInto, tmpIn } from '../files/scratch.ts'

/**
 * Runs an operation that takes a copy to another save, and puts back the never-share lines that went with it. The
 * operation may call `keepNow` itself, before it stages anything.
 */
export async function movingCopy<Answer extends object>(
  root: string,
  operation: (keepNow: () => void) => Promise<Answer>,
): Promise<Answer & { keptNeverShare?: string[] }> {
  const before = neverShareLines(root)
  const endNote = noteMovingRules(root, before ?? [])
  const keepHome = keepingHome(root, before)
  const kept = new Set<string>()
  const keepNow = () => {
    for (const line of keepNeverShare(root, before)) kept.add(line)
  }
  let answer: Answer
  try {
    answer = await operation(keepNow)
  } finally {
    keepNow()
    endNote()
    // A line that could not be put back keeps nothing out.
    await keepHome()
  }
  return kept.size > 0 ? { ...answer, keptNeverShare: [...kept] } : answer
}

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

/**
 * Makes a run that takes the copy to another save. A new name of the project, which others gave it and we wrote into its
 * folder, is no edit to stop at: nobody sees that file, and the name comes with the saves of whoever gave it.
 */
async function pastNewName<Run extends { ok: boolean } & Pick<WhyStopped, 'edits'>>(
  root: string,
  run: () => Promise<Run>,
): Promise<Run> {
  const first = await run()
  if (first.ok || !first.edits?.includes(MANIFEST_FILE)) return first
  const text = onlyNames(root)
  const scratch = tmpIn(root, 'name')
  try {
    if (text === undefined || (await keptTo(root, MANIFEST_FILE, scratch)) !== 'written') return first
    const file = join(root, MANIFEST_FILE)
    moveInto(scratch, file)
    const again = await run()
    if (!again.ok) replaceFile(file, text)
    return again
  } finally {
    dropTmp(scratch)
  }
}
