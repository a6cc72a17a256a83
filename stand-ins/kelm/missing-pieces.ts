import { sql } from '../store/database.ts'
import { ListNotHere } from '../store/file-lists.ts'
import { hasPiece, PieceDamaged } from '../store/pieces.ts'
import { SaveNotHere } from '../store/saves.ts'
import type { Copy } from './copy.ts'

class PiecesNotHere extends Error {
  constructor(readonly hashes: string[]) {
    super('content is not here')
  }
}

/** Refuses to go on, before anything has moved, while content that the run needs is not here. */
export function needPieces(copy: Copy, hashes: Iterable<string | undefined>): void {
  const wanted = JSON.stringify([...new Set(hashes)].filter(hash => hash !== undefined))
  const missing = sql<{ hash: string }>(copy.store, MISSING).all(wanted)
  if (missing.length > 0) throw new PiecesNotHere(missing.map(({ hash }) => hash))
}

/** One question for all of them: a project may have very many. */
const MISSING = `
  select value as hash from json_each(?)
  where not exists (select 1 from piece where hash = value and part = 0)
    and not exists (select 1 from erased where hash = value)`

/** Whether content was erased from the history, so that no store has it any more. */
export function isErased(copy: Copy, hash: string): boolean {
  if (hasPiece(copy.store, hash)) return false
  return sql(copy.store, 'select 1 from erased where hash = ?').get(hash) !== undefined
}

/** What a run lacked, when that is why it stopped: a save, content, or content that the disk has damaged. */
export function missingFrom(error: unknown): { save?: string; pieces?: string[]; damaged?: string } | undefined {
  if (error instanceof PiecesNotHere) return { pieces: error.hashes }
  if (error instanceof PieceDamaged) return { damaged: error.hash }
  if (error instanceof SaveNotHere) return { save: error.save }
  return error instanceof ListNotHere ? { save: error.hash } : undefined
}
