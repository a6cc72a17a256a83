import { join } from 'node:path'
import { foldersAbove } from '../../../base/folders-above.ts'
import { statAt } from '../../../base/stat-at.ts'

/** Why a file can't come back: another one lies where a folder above it was, and the engine would write over that. */
export function fileOnTheWay(root: string, path: string): string | undefined {
  const taken = foldersAbove(path).find(folder => statAt(join(root, folder))?.isDirectory() === false)
  return taken && `${taken} is a file now: move it away, then restore ${path}`
}
