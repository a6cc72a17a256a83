import { firstFew } from '../../src/base/first-few.ts'
import { type Unheld, unheldWhy } from '../../src/vault/engine/output/unsavable.ts'
import { shown } from './answer.ts'

/** Names what no save can hold, beside a save that was made. */
export function unheldWords(unheld: Unheld[] = []): string | undefined {
  if (unheld.length === 0) return undefined
  const named = unheld.map(one => `${shown(one.path)} (${unheldWhy(one)})`)
  return `left out, since no save can hold it: ${firstFew(named)}`
}
