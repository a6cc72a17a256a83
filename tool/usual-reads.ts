import type { KelmResult } from '../src/vault/engine/kelm-result.ts'
import { type CopyRead, readAhead } from '../src/vault/engine/reads-ahead.ts'

/** The words of a command, and the folder that it is called from. */
type Called = { argv: string[]; cwd: string }
type BegunRead = { read: CopyRead; answer: Promise<KelmResult | undefined> }

const KEPT_MOST = 100
/** A call that had to wait longer for its turn may find the copy changed. */
const FRESH_MS = 100

type UsualReads = {
  /** Begins with what a call that is about to come will probably ask. */
  begin(called: Called): void
  /** What was begun for a call that has come. */
  take(called: Called): BegunRead[]
  note(called: Called, asked: CopyRead[]): void
}

/** What commands that only read asked the engine: called again, they ask the same, and it can answer meanwhile. */
export function usualReads(): UsualReads {
  const asked = new Map<string, CopyRead[]>()
  let begun: { key: string; at: number; reads: BegunRead[] } | undefined
  return {
    begin(called) {
      const key = keyOf(called)
      begun = {
        key,
        at: performance.now(),
        reads: (asked.get(key) ?? []).map(read => ({ read, answer: readAhead(read) })),
      }
    },
    take(called) {
      const { key, at = 0, reads = [] } = begun ?? {}
      begun = undefined
      return key === keyOf(called) && performance.now() - at < FRESH_MS ? reads : []
    },
    note(called, reads) {
      asked.delete(keyOf(called))
      asked.set(keyOf(called), reads)
      if (asked.size > KEPT_MOST) asked.delete(asked.keys().next().value!)
    },
  }
}

function keyOf({ argv, cwd }: Called): string {
  return [cwd, ...argv].join('\0')
}
