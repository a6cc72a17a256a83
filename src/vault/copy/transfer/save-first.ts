import { join } from 'node:path'
import { firstFew } from '../../../base/first-few.ts'
import { foldersAbove } from '../../../base/folders-above.ts'
import { lstatAt } from '../../../base/stat-at.ts'
import { editsInTheWay } from '../../engine/edits-in-the-way.ts'
import { markedViews } from '../record/marked-views.ts'

/** The refusal of a move that would write over unsaved edits; undefined when the engine's output tells of none. */
export async function saveFirstWords(root: string, out: string): Promise<string | undefined> {
  const paths = editsInTheWay(out)
  if (!paths) return undefined
  const views = await markedViews(root)
  const marked = paths.filter(path => views.some(({ clash, at }) => path === at || path === clash))
  if (marked.length > 0)
    return `settle first (quarn resolve): between marked lines both versions stand in ${firstFew(marked)}, which the incoming version also changes`
  const links = linksAt(root, paths)
  if (links.length > 0)
    return `move these links out of the way first, which no save can hold: the incoming version has files at ${firstFew(links)}`
  return paths.length > 0
    ? `save first: you have unsaved changes to ${firstFew(paths)}, which the incoming version also changes`
    : 'save first: this folder has unsaved changes that the incoming version also changes'
}

/** The links that stand where these files, or folders above them, are to come. */
function linksAt(root: string, paths: readonly string[]): string[] {
  const places = new Set(paths.flatMap(path => [...foldersAbove(path), path]))
  return [...places].filter(path => lstatAt(join(root, path))?.isSymbolicLink())
}
