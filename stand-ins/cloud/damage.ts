import { type Branch, branches, keepBranch } from '../store/branches.ts'
import { fact, mendIndexes, type Store, setFact } from '../store/database.ts'
import { isNotedErased } from '../store/erased.ts'
import { HISTORY_DAMAGED } from '../store/exchange.ts'
import { dropList, ListNotHere } from '../store/file-lists.ts'
import { namedBySaves } from '../store/obliterate.ts'
import { dropDamagedPiece, hasPiece, PieceDamaged } from '../store/pieces.ts'
import { getSave, SaveNotHere } from '../store/saves.ts'

/**
 * What the vault's disk has damaged or lost. Nobody has erased it, and others have it still, so it is asked for when
 * somebody pushes. Answers what to tell whoever met it.
 */
export function noteDamage(store: Store, error: unknown): unknown {
  // Whoever met it tries again.
  mendIndexes(store, error)
  if (error instanceof PieceDamaged) checkContent(store, [error.hash])
  if (!(error instanceof ListNotHere || error instanceof SaveNotHere)) return error
  if (error instanceof ListNotHere) dropList(store, error.hash)
  setFact(store, 'damaged', 'history')
  return new Error(HISTORY_DAMAGED)
}

/** Whether a part of the saves or of their file lists is lost here. */
export function isHistoryDamaged(store: Store): boolean {
  return fact(store, 'damaged') !== undefined
}

/** Somebody has sent all that they have: a branch whose newest save they don't have either goes on from theirs. */
export function noteHistorySent(store: Store, pushed: Branch | undefined): void {
  if (!isHistoryDamaged(store)) return
  const isLost = ({ latest }: Branch) => latest !== undefined && !getSave(store, latest)
  if (pushed && isLost(pushed)) keepBranch(store, { ...pushed, latest: undefined })
  if (!branches(store).some(isLost)) setFact(store, 'damaged', undefined)
}

/** Looks at content that somebody did not get whole, and notes what of it is lost. */
export function checkContent(store: Store, hashes: string[]): void {
  for (const hash of hashes) dropDamagedPiece(store, hash)
  const known = lostContent(store)
  const gone = hashes.filter(hash => isLost(store, hash) && !known.includes(hash))
  // By its hash alone, somebody could have others send what is in no save.
  const lost = [...known, ...namedBySaves(store, gone)]
  setFact(store, 'lost', lost.length > 0 ? JSON.stringify(lost) : undefined)
}

export function lostContent(store: Store): string[] {
  const noted = JSON.parse(fact(store, 'lost') ?? '[]') as string[]
  return noted.filter(hash => isLost(store, hash))
}

export function isLost(store: Store, hash: string): boolean {
  return !hasPiece(store, hash) && !isNotedErased(store, hash)
}
