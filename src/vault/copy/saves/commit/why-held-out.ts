/*
 * Gives each changed file that a save leaves out one reason and one way to settle it. The clash
 * records are read once for the whole list, then each path runs through the checks from top to
 * bottom. The first that fits wins, so their order decides the answer. A path that no record
 * explains still gets the general answer at the end.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { shellWord } from '../../../../base/shell-word.ts'
import { markedViews } from '../../clashes/beside/marked-views.ts'
import { settleFirstCopies } from '../../clashes/beside/settle-first-record.ts'
import { readSwaps, viewFilesOf } from '../../clashes/beside/swaps-record.ts'

/** A changed file that a save does not take, why, and what settles it. */
export type HeldOut = { path: string; why: string; how: string }

export async function heldOutWhy(root: string, paths: readonly string[]): Promise<HeldOut[]> {
  if (paths.length === 0) return []
  const marked = await markedViews(root)
  const { paths: swapped, kept = [] } = readSwaps(root)
  const settling = settleFirstCopies(root)
  return paths.map(path => {
    // Case is ignored: "Notes.md" finds a record for "notes.md".
    const isIt = (other: string) => other.toLowerCase() === path.toLowerCase()
    const how = `settle it: quarn resolve <project> <choice> --project-relative ${shellWord(path)}`
    if (Object.entries(swapped).some(([clash, swap]) => swap.at && isIt(clash)))
      return { path, why: 'another version is swapped in here', how }
    const view = marked.find(({ at }) => isIt(at))
    // Has to come before the plain view check, which would speak of marked lines in a file that is
    // gone.
    if (view && !existsSync(join(root, path)))
      return { path, why: 'it is gone from here, and its two versions are not settled', how }
    if (view)
      return {
        path,
        why: 'it holds both versions between marked lines',
        how: `put them together there, or pick one: quarn resolve <project> <choice> --project-relative ${shellWord(view.clash)}`,
      }
    // The path may be a copy or view file of a clash rather than the clash itself, so the answer
    // names the clash.
    const clash = Object.entries(swapped).find(([clash, swap]) =>
      [...(swap.beside ?? []), ...viewFilesOf(clash, swap)].some(isIt),
    )?.[0]
    if (clash !== undefined)
      return { path, why: `a copy beside ${clash}, not saved`, how: `settle ${clash}, or delete the copy` }
    if (kept.some(copy => isIt(copy.path)))
      return {
        path,
        why: 'a copy kept here with your edits, never sent on its own',
        how: `share it by its own path: quarn commit <project> ${shellWord(path)}`,
      }
    if (settling.some(isIt))
      return {
        path,
        why: 'the other version brought down by push --settle-first',
        how: 'settle it and push --settle-first again',
      }
    return { path, why: 'held out of saves on this machine', how: 'settle the clash it belongs to' }
  })
}
