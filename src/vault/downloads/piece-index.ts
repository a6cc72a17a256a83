/** Whether this process keeps the piece index: the background service, or a process inside the desktop runtime. */
export function keepsPieces(): boolean {
  throw new Error('not built')
}

/** Indexes the copy after an engine run that changed its files. */
export function piecesAfterRun(root: string, args: string[]): void {
  throw new Error('not built')
}

/** Brings the copy's piece index up to date: one run per copy at a time, and at most one more waiting. */
export function keepPieceIndex(copy: string): void {
  throw new Error('not built')
}
