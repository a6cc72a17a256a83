import { type Store, sql } from '../store/database.ts'
import type { FileEntry } from '../store/file-lists.ts'

/**
 * Files that a waiting merge could not settle. One leaves the list when it was unstaged by name and then staged by
 * name, so that no save takes the marks in it.
 */
export type OpenClash = {
  path: string
  base: FileEntry | undefined
  mine: FileEntry | undefined
  theirs: FileEntry | undefined
  lifted: boolean
}

/** What lies beside a clashing file, for each side that has it. */
export const SIDECARS = ['~base', '~mine', '~theirs']

type Row = { path: string; base: string | null; mine: string | null; theirs: string | null; lifted: number }

export function openClashes(store: Store): OpenClash[] {
  const side = (text: string | null) => (text === null ? undefined : (JSON.parse(text) as FileEntry))
  return sql<Row>(store, 'select * from clash order by path')
    .all()
    .map(({ path, base, mine, theirs, lifted }) => ({
      path,
      base: side(base),
      mine: side(mine),
      theirs: side(theirs),
      lifted: lifted !== 0,
    }))
}

export function keepClash(store: Store, { path, base, mine, theirs }: Omit<OpenClash, 'lifted'>): void {
  const text = (side: FileEntry | undefined) => (side ? JSON.stringify(side) : null)
  sql(store, 'insert into clash values (?, ?, ?, ?, 0)').run(path, text(base), text(mine), text(theirs))
}

export function liftClash(store: Store, path: string): void {
  sql(store, 'update clash set lifted = 1 where path = ?').run(path)
}

export function settleClash(store: Store, path: string): void {
  sql(store, 'delete from clash where path = ?').run(path)
}
