import { saveAt } from '../save-at.ts'
import { fileHistoryPageQuiet } from './file-history.ts'

const MOST_SAVES = 1000

/** What a file was called at an earlier save, when that was another name. */
export async function nameAt(root: string, path: string, save: string): Promise<string | undefined> {
  const asked = await saveAt(root, save, { localOnly: true })
  if (!asked) return undefined
  const { entries } = await fileHistoryPageQuiet(root, path, { limit: MOST_SAVES, gone: true, local: true })
  let name = path
  for (const { version, fromPath } of entries) if (version > asked.version) name = fromPath ?? name
  return name === path ? undefined : name
}
