import { firstFew } from '../../src/base/first-few.ts'
import { neverShareChange } from '../../src/vault/history/never-share-of-save.ts'
import { shown } from './answer.ts'

/** What a changed never-share list says now, as nobody sees it among the changed files. */
export async function neverShareWords(root: string): Promise<string> {
  const { added, removed } = await neverShareChange(root)
  const parts = [
    added.length > 0 ? `keeps out ${firstFew(added.map(shown))}` : '',
    removed.length > 0 ? `no longer keeps out ${firstFew(removed.map(shown))}` : '',
  ].filter(Boolean)
  return `the never-share list has changed, which the next save tells the others${parts.length > 0 ? `: it ${parts.join(', and ')}` : ''}`
}
