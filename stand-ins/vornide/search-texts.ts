/*
 * Searches the contents of the indexed files line by line, reading them from the disk one after
 * another. Rows gather until the limit is reached; a progressive search also hands out those not
 * yet told while it runs. The final answer repeats them from the first row on.
 */
import { readFile } from 'node:fs/promises'
import { basename } from 'node:path'
import type { FolderIndex } from './folder-index.ts'

export type TextSearch = {
  query: string
  limit?: number
  caseSensitive?: boolean
  word?: boolean
  regex?: boolean
  scope?: string[]
  progressive?: boolean
}
type Row = { path: string; line: number; text: string }
type Found = { queryTimeMs: number; results: Row[] }

const ROWS_IN_A_PART = 20

/** Looks through the files for lines that hold a text. Told rows early, and stopped by a newer search. */
export async function searchTexts(
  index: FolderIndex,
  asked: TextSearch,
  isReplaced: () => boolean,
  tellPart: (part: Found) => void,
): Promise<Record<string, unknown>> {
  const begun = performance.now()
  const now = (results: Row[]) => ({ queryTimeMs: Math.round(performance.now() - begun), results })
  const pattern = patternOf(asked)
  const files = index.entries.filter(entry => !entry.isDir && inScope(entry.path, asked.scope))
  const rows: Row[] = []
  let told = 0
  let matched = 0
  for (const { path } of files) {
    // Asked before each file, so a replaced search ends without results once the current file is
    // done.
    if (isReplaced()) return { skipped: true }
    // A file that can't be read counts as empty instead of ending the search.
    const text = await readFile(path, 'utf8').catch(() => '')
    const lines = text
      .split('\n')
      .flatMap((line, at) => (pattern.test(line) ? [{ path, line: at + 1, text: line }] : []))
    if (lines.length > 0) matched++
    rows.push(...lines)
    if (rows.length >= (asked.limit ?? 200)) break
    if (asked.progressive && rows.length - told >= ROWS_IN_A_PART) {
      tellPart(now(rows.slice(told)))
      told = rows.length
    }
  }
  // The last file may bring more rows than the limit, so they are cut here. `totalVerified` counts
  // the files with a match among those reached.
  return { ...now(rows.slice(0, asked.limit ?? 200)), totalCandidates: files.length, totalVerified: matched }
}

function patternOf({ query, regex, word, caseSensitive }: TextSearch): RegExp {
  const text = regex ? query : query.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')
  // The group keeps `\b` on both sides of alternatives such as `cat|dog`. Without the `g` flag
  // `test` remembers no position between lines.
  return new RegExp(word ? `\\b(?:${text})\\b` : text, caseSensitive ? '' : 'i')
}

const inScope = (path: string, scope?: string[]) =>
  !scope || scope.some(folder => path.startsWith(folder) || basename(path) === folder)
