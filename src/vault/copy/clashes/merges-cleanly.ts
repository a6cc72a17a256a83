import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { commonAncestor } from '../../history/saves-apart.ts'
import { diff3Merge } from '../../rules/three-way-merge.ts'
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
    here === 'kept' ? textHere(root, path) : textAtRevision(root, path, kept.save),
    textHere(root, version.at) ?? textAtRevision(root, path, version.save),
  ])
  const [before, ours, theirs] = texts
  if (!before || !ours || !theirs || texts.some(text => text?.includes('\0'))) return false
  const merged = await diff3Merge(before, ours, theirs, { ours: '', base: '', theirs: '' })
  return merged?.conflicts === 0
}

function textHere(root: string, path: string | null | undefined): string | null {
  const file = path && join(root, path)
  return file && existsSync(file) ? readFileSync(file, 'utf8') : null
}
