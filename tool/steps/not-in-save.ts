import { pathKinds } from '../../src/vault/copy/view/saved-files.ts'
import { saveSignature } from '../../src/vault/history/save-signature.ts'
import { pathInProject } from '../../src/vault/rules/path-in-project.ts'

/**
 * Which of these names a save has nothing of, and of which nothing was taken either, as what it lacks is taken away: a
 * slip of the pen would look like a file that doesn't differ. None when that can't be told.
 */
export async function notInSave(
  root: string,
  names: readonly string[],
  save: string,
  taken: readonly string[] = [],
): Promise<string[]> {
  const signature = await saveSignature(root, save).catch(() => null)
  const paths = names.map(name => pathInProject(name))
  const held = signature ? await pathKinds(root, paths, signature) : null
  const isKnown = (path: string) =>
    path === '.' || held?.has(path) || taken.some(file => file === path || file.startsWith(`${path}/`))
  return held ? names.filter((_, at) => !isKnown(paths[at]!)) : []
}
