import type { SaveRow } from './save-row.ts'

/**
 * Lets the parents of rows, newest first, follow their list: the next older row (or `start` for the last), then the
 * merge. The rows are changed in place and answered.
 */
export function chain(rows: SaveRow[], start?: string): SaveRow[] {
  for (const [at, row] of rows.entries()) row.parents = idsOf(rows[at + 1]?.signature ?? start, row.merge)
  return rows
}

/** The same for a page, which leaves off in the midst of a line. */
export function chainPage(rows: SaveRow[]): SaveRow[] {
  return chain(rows, rows.at(-1)?.parents[0])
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
