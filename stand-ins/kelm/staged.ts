import { sql } from '../store/database.ts'
import { type FileEntry, fileAt } from '../store/file-lists.ts'
import type { Link } from '../store/saves.ts'
import type { Copy } from './copy.ts'
import type { DiskFile } from './disk/scan.ts'
import { linksNow, positionOf, workingFiles } from './position.ts'

/** What the next save takes. A file without an id is new, or has moved here from a path that is gone. */
export type Staged = { path: string; before: FileEntry | undefined; after: StagedFile | undefined }
type StagedFile = { hash: string; size: number; id: string | undefined; executable: boolean | undefined }

type Row = {
  path: string
  hash: string | null
  size: number | null
  id: string | null
  executable: number | null
  merged: number
}

export function stagedFiles(copy: Copy): Staged[] {
  const files = workingFiles(copy)
  return stagedRows(copy, '').map(row => ({
    path: row.path,
    before: fileAt(copy.store, files, row.path),
    after:
      row.hash === null
        ? undefined
        : {
            hash: row.hash,
            size: row.size ?? 0,
            id: row.id ?? undefined,
            executable: row.executable === null ? undefined : row.executable === 1,
          },
  }))
}

/** `id` names the file when it is known; `merged` marks what a waiting merge staged. */
export function stageFile(
  copy: Copy,
  path: string,
  after: DiskFile | undefined,
  { id, merged = false }: { id?: string | undefined; merged?: boolean } = {},
): void {
  sql(copy.store, 'insert or replace into staged values (?, ?, ?, ?, ?, ?)').run(
    path,
    after?.hash ?? null,
    after?.size ?? null,
    id ?? null,
    after?.executable === undefined ? null : Number(after.executable),
    merged ? 1 : 0,
  )
}

/** The rows at or below a path; all of them for `''`. */
export function stagedRows(copy: Copy, path: string): Row[] {
  if (path === '') return sql<Row>(copy.store, 'select * from staged order by path').all()
  return sql<Row>(copy.store, 'select * from staged where path = ? or (path >= ? and path < ?)').all(
    path,
    `${path}/`,
    `${path}0`,
  )
}

export function unstageFile(copy: Copy, path: string): void {
  sql(copy.store, 'delete from staged where path = ?').run(path)
}

/** Paths known to differ from the working save, staged or not. */
export function changedPaths(copy: Copy): string[] {
  return sql<{ path: string }>(copy.store, 'select path from changed')
    .all()
    .map(row => row.path)
}

export function noteChanged(copy: Copy, path: string): void {
  sql(copy.store, 'insert or ignore into changed values (?)').run(path)
}

/** Forgets what was known at and below a path that is being looked at again. */
export function forgetChanged(copy: Copy, path: string): void {
  if (path === '') sql(copy.store, 'delete from changed').run()
  else
    sql(copy.store, 'delete from changed where path = ? or (path >= ? and path < ?)').run(path, `${path}/`, `${path}0`)
}

/** New paths and where their files come from: new bytes that are those of a file now gone are that file, moved. */
export function pairMoves(staged: Staged[]): Map<string, Staged> {
  const gone = new Map<string, Staged[]>()
  for (const change of staged) {
    if (change.after || !change.before) continue
    const same = gone.get(change.before.hash)
    if (same) same.push(change)
    else gone.set(change.before.hash, [change])
  }
  const moves = new Map<string, Staged>()
  if (gone.size === 0) return moves
  for (const { path, before, after } of staged) {
    if (before || !after || after.id) continue
    const candidates = gone.get(after.hash)
    if (!candidates?.length) continue
    const name = path.slice(path.lastIndexOf('/') + 1)
    const sameName = candidates.findIndex(one => one.path.slice(one.path.lastIndexOf('/') + 1) === name)
    moves.set(path, candidates.splice(Math.max(0, sameName), 1)[0]!)
  }
  return moves
}

/** The folders whose links differ from those of the working save: they too are staged changes. */
export function changedLinks(copy: Copy): { path: string; letter: 'A' | 'M' | 'D' }[] {
  const [before, now] = [positionOf(copy).save?.links ?? [], linksNow(copy)]
  const text = (links: Link[], path: string) => JSON.stringify(links.find(link => link.path === path))
  return [...new Set([...before, ...now].map(link => link.path))].sort().flatMap(path => {
    const [old, present] = [text(before, path), text(now, path)]
    if (old === present) return []
    return { path, letter: old === undefined ? 'A' : present === undefined ? 'D' : 'M' } as const
  })
}

/** The line that every `stage` ends with. */
export function stageSummary(copy: Copy): string {
  const staged = stagedFiles(copy)
  const moves = pairMoves(staged)
  const links = changedLinks(copy)
  const count = (letter: string, among: Staged[]) => among.length + links.filter(link => link.letter === letter).length
  const modified = count(
    'M',
    staged.filter(change => change.before && change.after),
  )
  const added =
    count(
      'A',
      staged.filter(change => !change.before && change.after),
    ) - moves.size
  const deleted =
    count(
      'D',
      staged.filter(change => !change.after),
    ) - moves.size
  const all = modified + added + deleted + moves.size
  return `${all} files (${modified} modified, ${added} added, ${deleted} deleted, ${moves.size} moved)`
}
