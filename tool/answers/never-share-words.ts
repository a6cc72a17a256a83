/*
 * Words a changed never-share list for a person: first what was added and removed, then, if
 * earlier saves still hold ignored paths, those paths and a command for the first of them.
 */
import { firstFew } from '../../src/base/first-few.ts'
import { shellWord } from '../../src/base/shell-word.ts'
import { pathKinds } from '../../src/vault/copy/view/file-hashes.ts'
import { neverShareChange } from '../../src/vault/history/never-share-of-save.ts'
import { ignoredIn } from '../../src/vault/never-share/never-shared-in.ts'
import { shown } from './answer.ts'

/**
 * Ignored paths beyond this many are not looked up, so they go untold.
 */
const LOOKED_AT = 100

/** What a changed never-share list says now, as nobody sees it among the changed files. */
export async function neverShareWords(root: string, name: string): Promise<string[]> {
  const { added, removed } = await neverShareChange(root)
  const parts = [
    added.length > 0 ? `names ${firstFew(added.map(shown))}` : '',
    removed.length > 0 ? `no longer names ${firstFew(removed.map(shown))}` : '',
  ].filter(Boolean)
  const changes = parts.length > 0 ? `: it ${parts.join(', and ')}` : ''
  const still = await stillSaved(root)
  // The first line comes even when nothing was added or removed, so the caller has to know that
  // the list changed.
  return [
    `the never-share list has changed, which the next save tells the others${changes}`,
    ...(still.length > 0
      ? [
          `it names what earlier saves share, and later ones still do: ${firstFew(still.map(shown))}`,
          `  \`quarn ignore ${shellWord(name)} ${shellWord(still[0]!)}\` takes it out, and keeps it here`,
        ]
      : []),
  ]
}

async function stillSaved(root: string): Promise<string[]> {
  const saved = await pathKinds(root, ignoredIn(root).slice(0, LOOKED_AT))
  // Without an answer from `pathKinds`, nothing counts as still saved.
  return [...(saved?.keys() ?? [])]
}
