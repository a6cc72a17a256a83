import type { SaveRow } from './save-row.ts'

/** Rows, newest first, whose parents follow the list: the next older row (or `start` for the last), then the merge. */
export function chained(rows: SaveRow[], start?: string): SaveRow[] {
  return rows.map((row, at) => ({ ...row, parents: idsOf(rows[at + 1]?.signature ?? start, row.merge) }))
}

/** The same for a page, which leaves off in the midst of a line. */
export function chainedPage(rows: SaveRow[]): SaveRow[] {
  return chained(rows, rows.at(-1)?.parents[0])
}

function idsOf(...ids: (string | undefined)[]): string[] {
  return ids.filter((id): id is string => id !== undefined && id !== '')
}

/** Whether some row's first parent is neither in the list nor the one allowed. */
export function chainBroken(rows: SaveRow[], allowed?: string): boolean {
  const listed = new Set(rows.map(row => row.signature))
  return rows.some(({ parents: [first] }) => first !== undefined && first !== allowed && !listed.has(first))
}

/** The same for a list cut by its limit, whose last row leads on to saves that were not asked for. */
export function chainBrokenAbove(rows: SaveRow[], allowed: string | undefined, cut: boolean): boolean {
  const last = rows.at(-1)
  if (!cut || !last) return chainBroken(rows, allowed)
  return chainBroken([...rows.slice(0, -1), { ...last, parents: [] }], allowed)
}
