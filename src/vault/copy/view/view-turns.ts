import { pathKey } from '../../../install/path-key.ts'

/** The change of each copy's view that was asked for last. */
const last = new Map<string, Promise<unknown>>()

/** Makes one change of a copy's view after the other: each is worked out from what the one before left. */
export async function viewInTurn<Answer>(root: string, change: () => Promise<Answer>): Promise<Answer> {
  const key = pathKey(root)
  const turn = (last.get(key) ?? Promise.resolve()).then(change, change)
  last.set(key, turn)
  try {
    return await turn
  } finally {
    if (last.get(key) === turn) last.delete(key)
  }
}
