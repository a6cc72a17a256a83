import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { fileHistoryPage } from '../../src/vault/read-verbs.ts'
import { isFolder } from './is-folder-inside.ts'

/** Whether a path is here, or was in a save: a partial copy lacks what people name. */
export async function isKnown(root: string, path: string): Promise<boolean> {
  if (existsSync(join(root, path)) || (await isFolder(root, path))) return true
  const { entries } = await fileHistoryPage(root, path, { limit: 1, gone: true, merged: true })
  return entries.length > 0
}
