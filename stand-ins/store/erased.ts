import { type Store, sql } from './database.ts'
import { hasPiece } from './pieces.ts'

/** Whether content was erased from the history, so that no store has it any more. What is merely missing was not. */
export function isErased(store: Store, hash: string): boolean {
  return !hasPiece(store, hash) && isNotedErased(store, hash)
}

export function isNotedErased(store: Store, hash: string): boolean {
  return sql(store, 'select 1 from erased where hash = ?').get(hash) !== undefined
}

/** Of content that was erased before it was ever sent: nobody minds when others bring the same. */
export const UNSENT = 'unsent'

/** Whether content was erased for everybody, so that nobody brings it back unasked. */
export function isErasedForAll(store: Store, hash: string): boolean {
  return sql(store, 'select 1 from erased where hash = ? and context != ?').get(hash, UNSENT) !== undefined
}

/** Notes content that another store has erased. */
export function noteErased(store: Store, hash: string, context = ''): void {
  sql(store, "insert or ignore into erased values (?, ?, '')").run(hash, context)
}

/** The files, by their ids, of which some text was erased for everybody. */
export function erasedFiles(store: Store): Set<string> {
  const rows = sql<{ context: string }>(store, 'select distinct context from erased where context not in (?, ?)')
  return new Set(rows.all(UNSENT, '').map(({ context }) => context))
}
