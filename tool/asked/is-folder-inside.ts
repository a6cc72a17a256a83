import { join } from 'node:path'
import { statAt } from '../../src/base/stat-at.ts'
import { pathKinds } from '../../src/vault/copy/view/file-hashes.ts'

/** Whether a path is a folder of the project; a partial copy may have it only in its save. */
export async function isFolder(root: string, path: string): Promise<boolean> {
  const here = statAt(join(root, path))
  return here ? here.isDirectory() : (await pathKinds(root, [path]))?.get(path) === true
}
