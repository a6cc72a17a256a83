import { foldersAbove } from '../../base/folders-above.ts'
import { savedHashes } from '../copy/view/file-hashes.ts'
import { neverSharedTest } from '../never-share/is-never-shared.ts'
import { walkFiles } from '../never-share/local-walk.ts'
import { madeAgainTest } from '../never-share/made-again.ts'

/**
 * What the never-share list keeps out of every save, so that it exists nowhere but in this copy: secrets, the folders
 * of other version control, and what the person listed themself. A folder that is kept out is named whole. What
 * programs make again, such as build output, is left out. Nothing when the save could not be read.
 */
export async function keptOutFiles(root: string): Promise<string[] | undefined> {
  const isNeverShared = neverSharedTest(root)
  const unheld: string[] = []
  const files = walkFiles(root, '', madeAgainTest(root), path => unheld.push(path))
  const keptOut = [...files, ...unheld].filter(path => isNeverShared(path, false))
  if (keptOut.length === 0) return []
  // A file that was saved before its rule came stays in every save.
  const saved = await savedHashes(root, undefined, keptOut)
  if (!saved) return undefined
  const lost = keptOut.filter(path => !saved.has(path))
  return [...new Set(lost.map(path => foldersAbove(path).find(folder => isNeverShared(folder, true)) ?? path))].sort()
}
