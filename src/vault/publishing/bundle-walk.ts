import type { CopyRow } from './run-outside-projects.ts'

const MOST_PAGES = 1_000_000

/** Reads saves newest first along their first parents, from one of them or from a branch's newest. */
export type PageReader = (from?: string) => Promise<{ ok: boolean; out: string; rows: CopyRow[] }>

type Walked = {
  /** The newest save. */
  head: CopyRow
  /** Every save found, by its id. */
  seen: Map<string, CopyRow>
  pages: number
  error?: undefined
}

/** `side` tells that it was a save behind a merge that could not be read. */
type WalkFailed = { error: string; side: boolean }

/** Finds every save of a branch, those behind its merges too, down to the number `since`. */
export async function bundleWalk(readPage: PageReader, pageSize: number, since?: number): Promise<Walked | WalkFailed> {
  const seen = new Map<string, CopyRow>()
  const behindMerges: string[] = []
  let pages = 0

  /** Follows one line of saves until it meets those found before; answers why it could not be read. */
  const follow = async (start?: string): Promise<string | undefined> => {
    for (let from = start; pages < MOST_PAGES; ) {
      const page = await readPage(from)
      pages++
      // A page that broke off is no end of the history: a bundle without the rest would pass for whole.
      if (!page.ok || (from === start && page.rows.length === 0)) return page.out || 'no saves'
      const before = seen.size
      for (const row of page.rows) {
        if (row.revision === from && seen.has(from)) continue
        if (seen.has(row.revision) || (since !== undefined && row.number < since)) return undefined
        seen.set(row.revision, row)
        behindMerges.push(...row.parents.slice(1))
      }
      if (page.rows.length < pageSize || seen.size === before) return undefined
      from = page.rows.at(-1)?.revision
    }
    return undefined
  }

  const failed = await follow()
  if (failed !== undefined) return { error: failed, side: false }
  const [first, ...others] = seen.values()
  if (!first) return { error: 'no saves', side: false }
  const head = others.reduce((newest, row) => (row.number > newest.number ? row : newest), first)
  for (let start = behindMerges.pop(); start !== undefined; start = behindMerges.pop()) {
    if (seen.has(start)) continue
    const lost = await follow(start)
    if (lost !== undefined) return { error: lost, side: true }
  }
  return { head, seen, pages }
}
