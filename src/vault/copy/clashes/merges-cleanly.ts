/*
 * Tells whether a clash leaves nothing to decide by trying a three-way merge of the common base,
 * the kept version and the one other version. Text is taken from a project file where that version
 * lies in one, otherwise from its save by way of a scratch file.
 */
import { join } from 'node:path'
import { mergeableTextAt } from '../../../base/mergeable-text.ts'
import { commonAncestor } from '../../history/saves-apart.ts'
import { bothChanges } from '../../rules/three-way-merge.ts'
import { fileAt } from '../files/file-at.ts'
import { withScratch } from '../files/scratch.ts'
import type { ShownClash } from './open-clashes.ts'

/** Whether both sides of a clash changed different lines of one text, so that `resolveThree` leaves nothing to decide. */
export async function mergesCleanly(root: string, clash: Pick<ShownClash, 'path' | 'kept' | 'versions' | 'here'>) {
  const { path, kept, versions, here } = clash
  const [version, ...more] = versions
  // The merge takes exactly two sides, so a second version or a deletion on either side means
  // false.
  if (!version || more.length > 0 || kept.deleted || version.deleted) return false
  const save = version.base ?? (await commonAncestor(root, kept.save, version.save))
  const savedAt = (at: string) =>
    withScratch(root, 'merge', async scratch =>
      (await fileAt(root, path, at, scratch)) === 'written' ? mergeableTextAt(scratch) : null,
    )
  const [base, ours, theirs] = await Promise.all([
    save && savedAt(save),
    here === 'kept' ? mergeableTextAt(join(root, path)) : savedAt(kept.save),
    (version.at && mergeableTextAt(join(root, version.at))) ?? savedAt(version.save),
  ])
  // Without a base or either text, no merge is tried.
  return Boolean(base && ours && theirs) && (await bothChanges(base!, ours!, theirs!)) !== undefined
}
