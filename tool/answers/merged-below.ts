type Row = { signature: string; merge?: string; side?: true }

/** The rows of a list with what its last save merged below that save, as it stands below every other one. */
export function mergedBelow<T extends Row>(rows: readonly T[]): T[] {
  const last = rows.at(-1)
  const at = rows.findIndex(row => row.side && row.signature === last?.merge)
  // What a newer merge brought too stands below that one, above saves that are newer than the last.
  const isAbove = at >= 0 && rows.slice(at, -1).every(row => row.side)
  return last && isAbove ? [...rows.slice(0, at), last, ...rows.slice(at, -1)] : [...rows]
}
