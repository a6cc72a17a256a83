import { type Save, velloran } from '../bridge.ts'
import { isNote } from '../paths.ts'
import { nameIn } from '../people-names.ts'
import { asCounted } from '../sort-and-find-names.ts'
import { isMe } from './me.ts'
import { project } from './place.ts'
import { newest } from './time-line.ts'
import type { Version } from './version-content.ts'

/** A file that a save changed, or that was changed since the last one. */
export type Change = { path: string; change: 'A' | 'M' | 'D'; from?: string }

/** The file before and after the change; a side is missing where there was none. Without a save, after is now. */
export function versionsOf(
  { path, change, from = path }: Change,
  save: Save | undefined,
  base = save ? baseOf(save) : newest.value?.signature,
) {
  const earlier: Version | undefined = change === 'A' || !base ? undefined : { path: from, save: base }
  const later: Version | undefined = change === 'D' ? undefined : { path, ...(save && { save: save.signature }) }
  return { earlier, later }
}

/** The save before. Where the person's own saves came together with others', what is new to them are the others'. */
function baseOf({ message, author, parents: [theirs, own] }: Save): string | undefined {
  return own && message === 'merge' && isMe(nameIn(author)) ? own : theirs
}

export async function filesOf(save: Save): Promise<Change[]> {
  const root = project.peek()!
  const { signature } = save
  const before = baseOf(save)
  // Only beside the save before does a file tell its former name; the first save has none.
  const answer = before
    ? await velloran.vaultVersionDiff(root, before, signature)
    : await velloran.vaultRevisionFileSizes(root, signature)
  if (!answer.ok) throw new Error(answer.error)
  const files = answer.files.filter(({ path }) => !isNote(path))
  return asCounted(files, ({ path }) => path).map(file => {
    const from = 'fromPath' in file ? file.fromPath : undefined
    // Kept beside a clash until that was settled: nobody moved it.
    if (from && isNote(from)) return { path: file.path, change: 'A' }
    return { path: file.path, change: file.change === 'R' ? 'M' : file.change, ...(from && { from }) }
  })
}
