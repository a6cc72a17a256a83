import { lstatSync, type Stats } from 'node:fs'
import { canBeHere } from '../../../src/base/file-names.ts'
import { leadsElsewhere } from '../../store/guarded-folders.ts'
import { measureFile } from '../../store/pieces.ts'
import { type Copy, DOT } from '../copy.ts'
import { Failure } from '../output/failure.ts'
import { inPlaceOf } from './disk-names.ts'

/** The project's file at this path; none where a folder on the way is a link to elsewhere or another project. */
export function fileOnDisk(copy: Copy, path: string): Stats | undefined {
  for (let at = path.indexOf('/'); at > 0; at = path.indexOf('/', at + 1)) {
    if (!isFolderOfOurs(copy, path.slice(0, at))) return undefined
  }
  const stats = entryAt(copy, path)
  return stats?.isFile() ? stats : undefined
}

export function isFolderOfOurs(copy: Copy, folder: string): boolean {
  return entryAt(copy, folder)?.isDirectory() === true && !isOtherProject(copy, folder)
}

export function isOtherProject(copy: Copy, folder: string): boolean {
  return lstatAt(copy, `${folder}/${DOT}`) !== undefined
}

/**
 * What lies at a project's path, in its very letters, a link itself and not what it leads to. Every file is looked at here before it is read,
 * written or removed: the store may be somebody else's work, as that of a bundle is.
 */
export function entryAt(copy: Copy, path: string): Stats | undefined {
  if (leadsElsewhere(path)) throw new Failure(`the store names ${JSON.stringify(path)}, which is no file of a project`)
  return inPlaceOf(copy, path) === undefined ? lstatAt(copy, path) : undefined
}

function lstatAt(copy: Copy, path: string): Stats | undefined {
  // Asked for such a name, Windows looks for something else.
  if (!canBeHere(path)) return undefined
  try {
    return lstatSync(`${copy.folder}/${path}`, { throwIfNoEntry: false })
  } catch (error) {
    // A file stands where one of the path's folders would be.
    if ((error as NodeJS.ErrnoException).code === 'ENOTDIR') return undefined
    throw error
  }
}

export function hashOnDisk(copy: Copy, path: string): string | undefined {
  const stats = fileOnDisk(copy, path)
  return stats && measureFile(`${copy.folder}/${path}`, stats.size).hash
}
