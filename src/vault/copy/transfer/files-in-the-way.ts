import { firstFew } from '../../../base/texts.ts'
import { projectStatusQuiet } from '../../history/project-status.ts'
import { neverSharedTest } from '../../never-share/is-never-shared.ts'
import { isWithin } from '../../rules/path-in-project.ts'
import { markedViews, settleMarkedFirst } from '../clashes/beside/marked-views.ts'
import { readSuperposed } from '../clashes/beside/superposition-record.ts'
import { SAVE_FIRST } from '../files/unsaved-edits.ts'

/** How the refusal begins where a link or another project has the place of files that come. */
export const MOVE_AWAY = 'move this out of the way first'

/** The refusal of a move that would write over unsaved edits; undefined when none were in its way. */
export async function saveFirstWords(root: string, paths: string[] | undefined): Promise<string | undefined> {
  if (!paths) return undefined
  const views = await markedViews(root)
  const marked = paths.filter(path => views.some(({ at }) => at === path))
  if (marked.length > 0) return `${settleMarkedFirst(marked)}, which the incoming version also changes`
  const status = await projectStatusQuiet(root)
  const unsavable = status.ok ? status.unsavable.map(({ path }) => path) : []
  // What is left out of what is shared stays on this disk, and other saves may hold it.
  const isNeverShared = neverSharedTest(root)
  const changed = new Set(status.ok ? status.files.map(({ rel }) => rel) : paths)
  const inNoSave = [
    ...unsavable.filter(path => paths.some(other => isWithin(other, path))),
    ...paths.filter(path => !changed.has(path) && isNeverShared(path, false)),
  ]
  if (inNoSave.length > 0)
    return `${MOVE_AWAY}: ${firstFew(inNoSave)}. No save takes what you have there, and others' files are to come there`
  return paths.length > 0
    ? `${SAVE_FIRST}you have unsaved changes to ${firstFew(asSeen(root, paths))}, which the incoming version also changes`
    : `${SAVE_FIRST}this folder has unsaved changes that the incoming version also changes`
}

/** What somebody changes in the version shown at a path lies in a file of its own, which they never see. */
function asSeen(root: string, paths: string[]): string[] {
  const clashes = Object.entries(readSuperposed(root).paths)
  const pathOf = (file: string) => clashes.find(([, { versions }]) => versions.some(({ at }) => at === file))?.[0]
  return [...new Set(paths.map(path => pathOf(path) ?? path))]
}
