import type { KelmResult } from './kelm-result.ts'
import { poolCall } from './resident-pool.ts'

/** An offline read of a copy's records, as the engine is asked for it. */
export type CopyRead = { folder: string; args: readonly string[] }

const READ_MS = 30_000

/** What another process reads for this one, which is about to ask for it. */
const expected = new Map<string, Promise<KelmResult | undefined>>()
/** Noted only once somebody wants to know: a process that stays asks for ever more saves. */
let asked: Map<string, CopyRead> | undefined

/** Reads with this process's engines, for another process. */
export function readAhead({ folder, args }: CopyRead): Promise<KelmResult | undefined> {
  return poolCall(folder, args, READ_MS).catch(() => undefined)
}

/** From now on these reads, which another process has begun, are answered by it. */
export function expectReads(reads: CopyRead[], answerTo: (at: number) => Promise<KelmResult | undefined>): void {
  asked = new Map()
  for (const [at, read] of reads.entries()) expected.set(keyOf(read), answerTo(at))
}

/** The answer to a read that another process has made, but only once: later the copy may have changed. */
export async function expectedRead(read: CopyRead): Promise<KelmResult | undefined> {
  const key = keyOf(read)
  asked?.set(key, read)
  const answer = expected.get(key)
  expected.delete(key)
  const result = await answer
  return result?.ok ? result : undefined
}

/** What this process has asked of its copies since it was told what to expect. */
export function readsAsked(): CopyRead[] {
  return [...(asked?.values() ?? [])]
}

function keyOf({ folder, args }: CopyRead): string {
  return [folder, ...args].join('\0')
}
