import { ignoredIn } from '../../never-share/is-never-shared.ts'
import { pathKinds } from './file-hashes.ts'

const LOOKED_AT = 100

/** What the never-share list names and each save holds all the same: it was saved before it came on the list. */
export async function savedThoughNamed(root: string): Promise<string[]> {
  const saved = await pathKinds(root, ignoredIn(root).slice(0, LOOKED_AT))
  return [...(saved?.keys() ?? [])]
}
