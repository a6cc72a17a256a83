type Row = { signature: string; merge?: string; side?: true }

/** The rows of a list with what its last save merged below that save, as it stands below every other one. */
export function mergedBelow<T extends Row>(rows: readonly T[]): T[] {
  const last = rows.at(-1)
  const at = rows.findIndex(row => row.side && row.signature === last?.merge)
  return last && at >= 0 ? [...rows.slice(0, at), last, ...rows.slice(at, -1)] : [...rows]
}
