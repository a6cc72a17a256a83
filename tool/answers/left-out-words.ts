import { firstFew } from '../../src/base/first-few.ts'
import { leftOutHere } from '../../src/vault/history/position.ts'
import { shown } from './answer.ts'

/** Names the files that did not come with a save, as this disk has no such names or takes two of them for one. */
export async function leftOutWords(root: string): Promise<string> {
  const paths = await leftOutHere(root)
  return paths.length === 0 ? '' : `not in this folder, since its disk can't hold them: ${firstFew(paths.map(shown))}`
}
