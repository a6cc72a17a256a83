import { fact, type Store, setFact, sql } from '../store/database.ts'
import { compareLists } from '../store/file-lists.ts'
import { line } from '../store/saves.ts'
import type { Staged } from './staged.ts'

/** A save must not wait for a long history to be looked through. */
const LOOK_MS = 100

/** The place in the store of the content kept last. */
export function lastPiece(store: Store): number {
  return sql<{ last: number | null }>(store, 'select max(rowid) as last from piece').get()?.last ?? 0
}

/** Notes which content was here before new files were read: only that can be of a file that comes back. */
export function noteKnownPieces(store: Store, last: number): void {
  setFact(store, 'known-pieces', String(last))
}

/**
 * The ids of files that come back from an earlier save of this line, by path. Words and posts are about the file, and it is
 * the same one again.
 */
export function restoredIds(store: Store, newest: string | undefined, staged: Staged[]): Map<string, string> {
  const ids = new Map<string, string>()
  const wanted = new Map(
    staged.flatMap(({ path, before, after }) => (!before && after && !after.id ? [[path, after.hash] as const] : [])),
  )
  if (newest === undefined || wanted.size === 0) return ids
  const known = sql<{ hash: string }>(
    store,
    'select hash from json_each(?) cross join piece on hash = value and part = 0 where piece.rowid <= ?',
  ).all(JSON.stringify([...wanted.values()]), Number(fact(store, 'known-pieces') ?? 0))
  const hashes = new Set(known.map(({ hash }) => hash))
  for (const [path, hash] of wanted) if (!hashes.has(hash)) wanted.delete(path)
  const end = performance.now() + LOOK_MS
  // A file that moved away is there still, and what comes to its earlier place is another one.
  const places = new Map<string, Set<string>>()
  let newer: string | undefined
  for (const { files } of line(store, newest)) {
    if (wanted.size === 0 || performance.now() > end) break
    const changes = newer === undefined ? [] : [...compareLists(store, files, newer)]
    for (const { path, after } of changes)
      if (after) places.set(after.id, (places.get(after.id) ?? new Set()).add(path))
    for (const { path, before } of changes) {
      if (!before || before.hash !== wanted.get(path)) continue
      const others = [...(places.get(before.id) ?? [])].filter(place => place !== path)
      if (others.length === 0) ids.set(path, before.id)
      wanted.delete(path)
    }
    newer = files
  }
  return ids
}
