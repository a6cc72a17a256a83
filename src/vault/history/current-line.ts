import { chainBrokenAbove } from './chain.ts'
import { canAskVault, readSaves } from './read-saves.ts'
import type { SaveRow } from './save-row.ts'

/** The page of a walk along the line, and of the vault's own history. */
export const HISTORY_PAGE = 500

/** The saves from the one the working files are on backwards. */
export async function readCurrentBranch(root: string, window: number): Promise<{ rows: SaveRow[]; more: boolean }> {
  let { rows, more } = await walkLine(root, window)
  const broken = () => chainBrokenAbove(rows, undefined, more)
  const keepLonger = (read: { rows: SaveRow[] }) => {
    if (read.rows.length > rows.length) rows = read.rows
  }
  if (broken() && (await canAskVault(root)))
    keepLonger(await readSaves(root, { count: HISTORY_PAGE }, { offline: false, timeoutMs: 8000 }))
  if ((rows.length === 0 || broken()) && (await canAskVault(root)))
    keepLonger(await readSaves(root, { count: HISTORY_PAGE, remote: true }, { offline: false }))
  if (rows.length > window) {
    rows = rows.slice(0, window)
    more = true
  }
  return { rows, more }
}

async function walkLine(root: string, window: number): Promise<{ rows: SaveRow[]; more: boolean }> {
  const page = Math.min(HISTORY_PAGE, window)
  const rows: SaveRow[] = []
  let offline = true
  let cursor: string | undefined
  for (;;) {
    const asked = { count: page, ...(cursor === undefined ? {} : { revision: cursor }) }
    let read = await readSaves(root, asked, { offline })
    if (offline && (!read.ok || read.rows.length === 0) && (await canAskVault(root))) {
      offline = false
      read = await readSaves(root, asked, { offline })
    }
    // A later page begins with the row that the one before ended with.
    const fresh = cursor === undefined ? read.rows : read.rows.slice(1)
    rows.push(...fresh)
    if (fresh.length === 0 || read.rows.length < page) return { rows, more: false }
    if (rows.length >= window) return { rows: rows.slice(0, window), more: true }
    const last = rows.at(-1)?.signature
    if (!last || last === cursor) return { rows, more: false }
    cursor = last
  }
}
