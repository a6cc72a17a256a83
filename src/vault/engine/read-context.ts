import { AsyncLocalStorage } from 'node:async_hooks'
import type { KelmResult } from './kelm-result.ts'
import { OLDER_FORMAT_WORDS, OLDER_LIST_WORDS, olderFormatIn } from './output/older-saves.ts'

/** A read met a save in a format this engine no longer reads. */
export class OlderSaveError extends Error {
  readonly code = 'older_save'
  readonly refusal = true

  constructor() {
    super(OLDER_FORMAT_WORDS)
  }
}

type ReadContext = { older: boolean }

const readContext = new AsyncLocalStorage<ReadContext>()

/**
 * Wraps a read that is exported: when one of its engine runs met an older save, a list that has rows says so in
 * `olderUnread`, any other answer becomes an OlderSaveError. Inside another read it leaves that to the outermost.
 */
export function readVerb<A extends unknown[], R>(
  read: (...args: A) => Promise<R>,
  kind: 'one' | 'list' = 'one',
): (...args: A) => Promise<R> {
  return async (...args) => {
    if (readContext.getStore()) return read(...args)
    const context: ReadContext = { older: false }
    const answer = await readContext.run(context, () => read(...args))
    if (!context.older) return answer
    if (kind === 'list' && rowsIn(answer) > 0) return withOlderUnread(answer)
    throw new OlderSaveError()
  }
}

function rowsIn(answer: unknown): number {
  if (Array.isArray(answer)) return answer.length
  const { rows, entries } = (answer ?? {}) as { rows?: unknown; entries?: unknown }
  if (Array.isArray(rows)) return rows.length
  return Array.isArray(entries) ? entries.length : 0
}

function withOlderUnread<R>(answer: R): R {
  const copy = Array.isArray(answer) ? [...answer] : { ...(answer as object) }
  return Object.assign(copy, { olderUnread: OLDER_LIST_WORDS }) as R
}

/** Starts a read that several callers wait for; each of them learns through `wait` of an older save it met. */
export function sharedRead<T>(step: () => Promise<T>): { promise: Promise<T>; wait: () => Promise<T> } {
  const own: ReadContext = { older: false }
  const promise = readContext.run(own, step)
  const wait = async (): Promise<T> => {
    try {
      return await promise
    } finally {
      if (own.older) noteOlder()
    }
  }
  return { promise, wait }
}

export function inRead(): boolean {
  return readContext.getStore() !== undefined
}

/** Marks the current read, if there is one, as having met an older save. */
export function noteOlder(): void {
  const context = readContext.getStore()
  if (context) context.older = true
}

export function markOlder(result: KelmResult): KelmResult {
  if (inRead() && olderFormatIn(result)) noteOlder()
  return result
}
