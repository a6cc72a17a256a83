import type { KelmResult } from '../kelm-result.ts'
import { jsonLine } from './kelm-rows.ts'

export const OLDER_FORMAT_WORDS = "this save was written by an older version of Velloran and can't be read by this one"
export const OLDER_LIST_WORDS = "some saves were written by an older version of Velloran and can't be read here"
export const OLDER_COPY_WORDS =
  "This copy was made by an older version of Velloran and can't be opened by this one. Its files on disk are untouched."
export const OLDER_COPY_STEP = 'To keep working on them, start a new project from these files.'

const KELM_OLDER =
  /(?:^|: )(?:Tree invalid format|a node block of format \d+ is not one this kelm reads|dependency blob unsupported version)(?:$|:| \()/
export const ERROR_MARK = /^\[Error\]\s*/i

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

/** A project's detail as a person reads it: the engine's words for an older copy become our own. */
export function detailSaid<T extends string | undefined>(detail: T): T | string {
  const older = (detail ?? '').split(/\r?\n/).some(line => KELM_OLDER.test(line.trim().replace(ERROR_MARK, '')))
  return older ? `${OLDER_COPY_WORDS} ${OLDER_COPY_STEP}` : detail
}
