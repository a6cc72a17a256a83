import { timeAsked } from '../../base/time-asked.ts'
import { branchGraph } from './branches/branch-list.ts'
import { canAskVault, readSaves } from './read-saves.ts'
import { saveAtTime } from './save-at-time.ts'
import { saveSignature } from './save-id.ts'

/**
 * The id of the save that somebody means by its number or id, by the name of a branch, whose newest it is, or by a time
 * at which the project stood so. Null when there is none.
 */
export async function saveNamed(root: string, text: string): Promise<string | null> {
  const save = await saveSignature(root, text.replace(/^#/, ''))
  if (save) return save
  const time = timeAsked(text)
  if (time !== null) return (await saveAtTime(root, time))?.signature ?? null
  return newestOf(root, text.trim())
}

/** Somebody's branch may have newer saves on the vault, or be only there. */
async function newestOf(root: string, branch: string): Promise<string | null> {
  const asked = { count: 1, branch }
  const online = (await canAskVault(root)) ? await readSaves(root, asked, { offline: false }) : null
  return online?.rows[0]?.signature ?? (await branchGraph(root)).get(branch)?.latest ?? null
}
