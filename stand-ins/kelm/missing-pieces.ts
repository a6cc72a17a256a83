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
  const missing = sql<{ hash: string }>(copy.store, MISSING)
    .all(wanted)
    .filter(({ hash }) => !isLost(copy, hash))
  if (missing.length > 0) throw new PiecesNotHere(missing.map(({ hash }) => hash))
}

/** One question for all of them: a project may have very many. */
const MISSING = `
  select value as hash from json_each(?)
  where not exists (select 1 from piece where hash = value and part = 0)
    and not exists (select 1 from erased where hash = value)`

/** Whether the vault has lost content that this copy lacks: its file stays out of the folder, and counts as no deleted one. */
export function isLost({ store, lost }: Copy, hash: string | undefined): boolean {
  return hash !== undefined && lost?.has(hash) === true && !hasPiece(store, hash)
}

export const notOnVault = (path: string) => `the vault does not have what ${path} held`

export type Missing = { save?: string; list?: string; pieces?: string[]; damaged?: string }

/** What a run lacked, when that is why it stopped: a save, a file list, content, or content that the disk has damaged. */
export function missingFrom(error: unknown): Missing | undefined {
  if (error instanceof PiecesNotHere) return { pieces: error.hashes }
  if (error instanceof PieceDamaged) return { damaged: error.hash }
  if (error instanceof SaveNotHere) return { save: error.save }
  return error instanceof ListNotHere ? { list: error.hash } : undefined
}
