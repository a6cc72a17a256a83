/*
 * Turns the engine's output about a move stopped by local edits into one sentence on what to do
 * first. Clashes come before what no save can hold, and unsaved changes come last, since saving
 * would not help with the first two.
 */
import { firstFew } from '../../../base/first-few.ts'
import { editsInTheWay } from '../../engine/edits-in-the-way.ts'
import { projectStatusQuiet } from '../../history/project-status.ts'
import { markedViews } from '../record/marked-views.ts'

/** The refusal of a move that would write over unsaved edits; undefined when the engine's output tells of none. */
export async function saveFirstWords(root: string, out: string): Promise<string | undefined> {
  const paths = editsInTheWay(out)
  // An empty list goes on: the edits are known then, but not their names, and the last sentence
  // serves.
  if (!paths) return undefined
  const views = await markedViews(root)
  const marked = paths.filter(path => views.some(({ at }) => at === path))
  if (marked.length > 0)
    return `settle first (quarn resolve): between marked lines both versions stand in ${firstFew(marked)}, which the incoming version also changes`
  const status = await projectStatusQuiet(root)
  const unheld = status.ok ? status.unheld.map(({ path }) => path) : []
  // The slash keeps `docs/more` from matching `docs/more2`.
  const inNoSave = unheld.filter(path => paths.some(other => other === path || other.startsWith(`${path}/`)))
  if (inNoSave.length > 0)
    return `move this out of the way first, which no save can hold: the incoming version has files at ${firstFew(inNoSave)}`
  return paths.length > 0
    ? `save first: you have unsaved changes to ${firstFew(paths)}, which the incoming version also changes`
    : 'save first: this folder has unsaved changes that the incoming version also changes'
}
