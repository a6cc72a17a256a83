import { join } from 'node:path'
import { entriesOf, entriesRead } from '../../base/folder-entries.ts'
import { QUARN_DIR } from '../rules/own-folders.ts'
import { neverSharedTest } from './is-never-shared.ts'

const LEVELS = 3

/** What is kept out of every save at a path of a project or in the folders just below it; a folder is named whole. */
export function ignoredIn(root: string, path = ''): string[] {
  const isIgnored = neverSharedTest(root)
  const below = (folder: string, levels: number): string[] =>
    entriesOf(join(root, folder)).flatMap(entry => {
      const place = folder === '' ? entry.name : `${folder}/${entry.name}`
      if (place === QUARN_DIR) return []
      if (isIgnored(place, entry.isDirectory())) return [place]
      return entry.isDirectory() && levels > 1 ? below(place, levels - 1) : []
    })
  if (path !== '' && isIgnored(path, entriesRead(join(root, path)) !== undefined)) return [path]
  return below(path, LEVELS)
}
