import { commitIdentity, isMineAuthor, myAddresses } from '../../install/author.ts'
import { isPublished, projectOf, projectsNow } from '../projects/projects-file.ts'
import { historyPageQuiet } from './history.ts'
import { readPosition } from './position.ts'
import type { SaveRow } from './save-row.ts'
import { savesApart } from './saves-apart.ts'

const PAGE = 500

export type Outgoing = {
  ok: true
  branch: string
  published: boolean
  /** How many saves wait; null when that could not be read. */
  unsent: number | null
  saves: SaveRow[]
}

/** This person's saves on the current branch that no push has sent yet. */
export async function outgoing(copy: string): Promise<Outgoing> {
  const since = await unsentSince(copy)
  const position = await readPosition(copy)
  const branch = position?.branchName || 'main'
  const answer = { ok: true as const, branch, published: isPublished(copy) }
  if (since === undefined) return { ...answer, unsent: 0, saves: [] }
  const range = position && (await unsentRange(copy, since))
  if (!range) return { ...answer, unsent: null, saves: [] }
  const me = commitIdentity()
  const addresses = myAddresses()
  const saves = range.filter(row => (row.branch || 'main') === branch && isMineAuthor(row.author, me, addresses))
  return { ...answer, unsent: saves.length, saves }
}

/**
 * Since when saves wait to be pushed. A process that was killed right after a save, or found the disk full, has not
 * noted it: then the copy itself tells.
 */
export async function unsentSince(copy: string): Promise<number | undefined> {
  const { unpushedAt, vaultAt, pendingVerdict } = projectOf(projectsNow(), copy) ?? {}
  if (unpushedAt !== undefined || !vaultAt || pendingVerdict) return unpushedAt
  const position = await readPosition(copy)
  if (!position?.remote || position.remote === position.tip) return undefined
  const apart = await savesApart(copy, position.tip, position.remote, { localOnly: true })
  const oldest = apart?.one.at(-1)
  return oldest && Date.parse(oldest.date)
}

/**
 * The saves that the vault lacks, newest first. A merge may have put one's own line beside the vault's, and a clock may
 * have been wrong, so that neither the line nor a date tells them; the time is for a copy that knows no save of the vault.
 */
export async function unsentRange(copy: string, since: number): Promise<SaveRow[] | null> {
  const position = await readPosition(copy)
  if (!position) return null
  const apart = position.remote && (await savesApart(copy, position.tip, position.remote, { localOnly: true }))
  if (!apart) return ownLine(copy, since)
  const { branchId, branchName } = position
  return apart.one
    .filter(row => !row.branchId || !branchId || row.branchId === branchId)
    .map(row => ({ ...row, branch: branchName }))
}

/** The copy's own line back to the time: all there is to go by before the vault has a save. */
async function ownLine(copy: string, since: number): Promise<SaveRow[] | null> {
  const range: SaveRow[] = []
  for (let from: number | null = null; ; ) {
    const page = await historyPageQuiet(copy, from, PAGE)
    if (page.rows.length === 0) return from === null ? null : range
    // The other side of a merge came from the vault, and may be older than what is still to be sent.
    const own = page.rows.filter(row => !row.side)
    for (const row of own) {
      if (Date.parse(row.date) < since) return range
      range.push(row)
    }
    const last = own.at(-1)
    if (!page.more || !last) return range
    from = last.version - 1
  }
}
