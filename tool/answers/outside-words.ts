import { firstFew } from '../../src/base/first-few.ts'
import { shellWord } from '../../src/base/shell-word.ts'
import { outsideTold } from '../../src/vault/copy/view/outside-told.ts'
import { unheldAt } from '../../src/vault/engine/output/unsavable.ts'
import { neverSharedTest } from '../../src/vault/never-share/is-never-shared.ts'
import { filledTest } from '../../src/vault/projects/links.ts'
import { shown } from './answer.ts'

/** Names the files that exist only in a partial copy and that its saves leave out, as it does not keep their place. */
export async function outsideWords(root: string, name: string): Promise<string | undefined> {
  // What no save takes anywhere isn't left out for its place.
  const isNeverShared = neverSharedTest(root)
  const outside = (await outsideTold(root)).filter(path => !unheldAt(root, path) && !isNeverShared(path, false))
  if (outside.length === 0) return undefined
  const isFilled = await filledTest(root)
  const unsaved = outside.filter(path => !isFilled(path))
  const [first] = unsaved
  if (first === undefined) return undefined
  return `in no save, as this copy keeps only a part of the project: ${firstFew(unsaved.map(shown))} (\`quarn sparse-checkout ${shellWord(name)} add ${shellWord(first)}\` has it saved)`
}
