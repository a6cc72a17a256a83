import { goneBack } from '../../src/vault/copy/saves/commit/gone-back.ts'
import { advise } from '../answers/answer.ts'
import { goneBackWords } from '../answers/gone-back-words.ts'
import type { Asked } from '../asked/project-named.ts'

/** Whoever just went to an earlier save learns what the next save would do: it may be made while nobody looks. */
export async function tellOfGoneBack({ root, project }: Asked): Promise<void> {
  const back = await goneBack(root)
  if (back) advise(goneBackWords(project.name, back))
}
