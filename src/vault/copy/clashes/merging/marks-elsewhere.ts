import { copyStatus } from '../../../engine/copy-status.ts'
import { unstageByName } from '../../../engine/stage.ts'
import { unsavedHere } from '../../../history/project-status.ts'
import { SUPERPOSED_FILE, tellsOfClashes } from '../../../rules/own-folders.ts'
import { savedHere } from '../../files/unsaved-edits.ts'
import { addKept } from '../beside/kept-copies.ts'
import { type KeptCopy, readSwaps, shownFiles } from '../beside/swaps-record.ts'
import { markedIn } from './conflict-markers.ts'
import { type ClashFile, otherSave } from './waiting-merge.ts'

/**
 * The unsaved files with lines that the waiting merge marked in another: somebody moved or copied that one. Once the merge is
 * over, they are files like any other to a save.
 */
export async function marksElsewhere(root: string, files: readonly ClashFile[]): Promise<KeptCopy[]> {
  const clashing = files.filter(({ path }) => path !== SUPERPOSED_FILE)
  if (clashing.length === 0) return []
  const swaps = readSwaps(root)
  // Where a version is shown that is in two versions itself, its marked lines stand there, too.
  const known = new Set([...[...files, ...(swaps.kept ?? [])].map(({ path }) => path), ...shownFiles(swaps)])
  const found: KeptCopy[] = []
  let other: string | null | undefined
  for (const { rel, change } of (await unsavedHere(root)) ?? []) {
    if (change === 'D' || known.has(rel) || tellsOfClashes(rel)) continue
    const of = await markedIn(root, rel, clashing)
    if (of === undefined) continue
    // What the merge brought from the other side is in a save already.
    other ??= otherSave(await copyStatus(root))
    if (!(other && (await savedHere(root, rel, other)))) found.push({ path: rel, from: of, of, at: Date.now() })
  }
  return found
}

/** Holds them out of saves, as files of the person's own, until they save them by name. */
export async function holdMarksElsewhere(root: string, found: readonly KeptCopy[]): Promise<void> {
  if (found.length === 0) return
  addKept(root, found)
  // A save that met the merge has staged them.
  await unstageByName(
    root,
    found.map(({ path }) => path),
  )
  for (const { path, of } of found)
    console.warn(
      `[superposition] ${root}: ${path} has the marked lines of ${of} in it, so it stays out of saves until you save it by name`,
    )
}
