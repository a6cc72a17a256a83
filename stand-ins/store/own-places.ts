import { foundName } from '../../src/base/file-names.ts'
import type { Store } from './database.ts'
import { readList } from './file-lists.ts'
import type { Save } from './saves.ts'

/**
 * Where a save has something else in place of what every copy reads: the never-share list, the project's name, and the clashes
 * with the versions set aside. Nobody could save any more, or what clashed would reach nobody.
 */
export function takenPlace(store: Store, { files, links }: Pick<Save, 'files' | 'links'>): string | undefined {
  const link = links.find(({ path }) => isOwnPlace(path))
  if (link) return link.path
  const { files: filesHere, folders } = readList(store, files)
  const taken = called(folders, '.quarnignore', '.velloran.json') ?? called(filesHere, '.velloran')
  const own = called(folders, '.velloran')
  if (taken !== undefined || own === undefined) return taken
  const ours = readList(store, folders.get(own)!.list)
  const below = called(ours.folders, 'superposed') ?? called(ours.files, 'versions')
  return below && `${own}/${below}`
}

/** Whether a folder is one that no other project may fill. */
export function isOwnPlace(folder: string): boolean {
  return ['.quarnignore', '.velloran.json', '.velloran'].includes(foundName(folder.split('/')[0]!))
}

function called(entries: ReadonlyMap<string, unknown>, ...names: string[]): string | undefined {
  return [...entries.keys()].find(name => names.includes(foundName(name)))
}
