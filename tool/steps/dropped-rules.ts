import { droppedNeverShare } from '../../src/vault/never-share/keep-never-share.ts'
import { neverShareLines } from '../../src/vault/never-share/never-share-list.ts'
import { advise, shown } from '../answers/answer.ts'

/** Does what may bring other people's changes, and tells what they took off the never-share list: saves may hold it now. */
export async function tellingOfRules<T>(root: string, work: () => Promise<T>): Promise<T> {
  const before = neverShareLines(root)
  const done = await work()
  const dropped = droppedNeverShare(root, before)
  if (dropped.length > 0) advise(`no longer on the never-share list: ${dropped.map(shown).join(', ')}`)
  return done
}
