import { firstFew } from '../../src/base/first-few.ts'
import { shown } from './answer.ts'

/** Names the files that a save lists and nobody can bring back. */
export function erasedWords({ erased = [] }: { erased?: string[] }): string | undefined {
  return erased.length > 0
    ? `erased from the history, so left as it is here: ${firstFew(erased.map(shown))}`
    : undefined
}
