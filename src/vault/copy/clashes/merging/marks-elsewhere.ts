import { copyStatus } from '../../../engine/copy-status.ts'
import { unsavedHere } from '../../../history/project-status.ts'
import { SUPERPOSED_FILE, tellsOfClashes } from '../../../rules/own-folders.ts'
import { savedHere } from '../../files/unsaved-edits.ts'
import { addKept } from '../beside/kept-copies.ts'
import { type KeptCopy, readSwaps } from '../beside/swaps-record.ts'
import { holdsMarksOf } from './conflict-markers.ts'
import { type ClashFile, otherSave } from './waiting-merge.ts'

/**
 * The unsaved files with lines that the waiting merge marked in another: somebody moved or copied that one. Once the merge is
 * over, they are files like any other to a save.
 */
export async function marksElsewhere(root: string, files: readonly ClashFile[]): Promise<KeptCopy[]> {
  const marked = files.filter(({ path }) => path !== SUPERPOSED_FILE)
  if (marked.length === 0) return []
  const known = new Set([...files, ...(readSwaps(root).kept ?? [])].map(({ path }) => path))
  const other = otherSave(await copyStatus(root))
  const found: KeptCopy[] = []
  for (const { rel, change } of (await unsavedHere(root)) ?? []) {
    if (change === 'D' || known.has(rel) || tellsOfClashes(rel)) continue
    for (const file of marked) {
      if (!(await holdsMarksOf(root, rel, file))) continue
      // What the merge brought from the other side is in a save already.
      if (!(other && (await savedHere(root, rel, other))))
        found.push({ path: rel, from: file.path, of: file.path, at: Date.now() })
      break
    }
  }
  return found
}

/** Holds them out of saves, as files of the person's own, until they save them by name. */
export function holdMarksElsewhere(root: string, found: readonly KeptCopy[]): void {
  if (found.length === 0) return
  addKept(root, found)
  for (const { path, of } of found)
    console.warn(
      `[superposition] ${root}: ${path} has the marked lines of ${of} in it, so it stays out of saves until you save it by name`,
    )
}
