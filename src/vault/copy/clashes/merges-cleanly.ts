import { join } from 'node:path'
import { mergeableTextAt } from '../../../base/mergeable-text.ts'
import { commonAncestor } from '../../history/saves-apart.ts'
import { bothChanges } from '../../rules/three-way-merge.ts'
import { textAtRevision } from '../files/file-at.ts'
import type { ShownClash } from './open-clashes.ts'

/** Whether both sides of a clash changed different lines of one text, so that `resolveThree` leaves nothing to decide. */
export async function mergesCleanly(root: string, clash: Pick<ShownClash, 'path' | 'kept' | 'versions' | 'here'>) {
  const { path, kept, versions, here } = clash
  const [version, ...more] = versions
  if (!version || more.length > 0 || kept.deleted || version.deleted) return false
  const base = version.base ?? (await commonAncestor(root, kept.save, version.save))
  const texts = await Promise.all([
    base ? textAtRevision(root, path, base) : null,
    here === 'kept' ? mergeableTextAt(join(root, path)) : textAtRevision(root, path, kept.save),
    (version.at ? mergeableTextAt(join(root, version.at)) : null) ?? textAtRevision(root, path, version.save),
  ])
  const [before, ours, theirs] = texts
  if (!before || !ours || !theirs || texts.some(text => text?.includes('\0'))) return false
  return (await bothChanges(before, ours, theirs)) !== undefined
}
