import { AsyncLocalStorage } from 'node:async_hooks'
import type { KelmResult } from './kelm-result.ts'
import { jsonLine } from './output/output-lines.ts'

export const OLDER_FORMAT_WORDS = "this save was written by an older version of Velloran and can't be read by this one"
export const OLDER_LIST_WORDS = "some saves were written by an older version of Velloran and can't be read here"
export const OLDER_COPY_WORDS =
  "This copy was made by an older version of Velloran and can't be opened by this one. Its files on disk are untouched."
export const OLDER_COPY_STEP = 'To keep working on them, start a new project from these files.'

/** A read met a save in a format this engine no longer reads. */
export class OlderSaveError extends Error {
  readonly code = 'older_save'
  readonly refusal = true

  constructor() {
    super(OLDER_FORMAT_WORDS)
  }
}

type ReadContext = { older: boolean }

/** Beside the rows of a list that lacks saves which can't be read. */
type OlderUnread = { olderUnread?: string }

const readContext = new AsyncLocalStorage<ReadContext>()

/**
 * Wraps a read that is exported: when one of its engine runs met an older save, a list that has rows says so in
 * `olderUnread`, any other answer becomes an OlderSaveError. Inside another read it leaves that to the outermost.
 */
export function readVerb<A extends unknown[], R>(
  read: (...args: A) => Promise<R & OlderUnread>,
  kind: 'one' | 'list' = 'one',
): (...args: A) => Promise<R & OlderUnread> {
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

const KELM_OLDER =
  /(?:^|: )(?:Tree invalid format|a node block of format \d+ is not one this kelm reads|dependency blob unsupported version)(?:$|:| \()/
export const ERROR_MARK = /^\[Error\]\s*/i

/** A record of an older save counts also in a good run, a plain line only in a failed one. */
export function olderFormatIn(result: KelmResult): boolean {
  let line = false
  for (const text of result.out.split(/\r?\n/)) {
    const kind = olderLineKind(text)
    if (kind === 'record') return true
    if (kind === 'line') line = true
  }
  return line && !result.ok
}

/** How a line of output tells of a save in a format this engine no longer reads. */
export function olderLineKind(line: string): 'record' | 'line' | null {
  const text = line.trim()
  if (text.startsWith('{')) {
    if (!text.includes('rror')) return null
    const message = errorMessageOf(text)
    return message !== undefined && KELM_OLDER.test(message) ? 'record' : null
  }
  return ERROR_MARK.test(text) && KELM_OLDER.test(text.replace(ERROR_MARK, '')) ? 'line' : null
}

function errorMessageOf(text: string): string | undefined {
  const line = jsonLine(text)
  const data = (line?.data ?? {}) as { error?: { message?: unknown } | null; level?: unknown; message?: unknown }
  const message =
    line?.tagName === 'complete'
      ? data.error?.message
      : line?.tagName === 'log' && data.level === 'error'
        ? data.message
        : undefined
  return typeof message === 'string' ? message : undefined
}

/** A project's detail as a person reads it: the engine's words for an older copy become our own. */
export function detailSaid<T extends string | undefined>(detail: T): T | string {
  const older = (detail ?? '').split(/\r?\n/).some(line => KELM_OLDER.test(line.trim().replace(ERROR_MARK, '')))
  return older ? `${OLDER_COPY_WORDS} ${OLDER_COPY_STEP}` : detail
}
