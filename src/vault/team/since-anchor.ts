import { type Refused, refused } from '../../base/refused.ts'
import { getHistoryWindowQuiet } from '../history/history-window.ts'
import { readPosition } from '../history/position.ts'
import type { HostedProject } from '../projects/hosted-project.ts'
import { readCopy } from '../tags/tag-copy.ts'
import type { SinceCursor } from './since-cursor.ts'
import { type HistoryPage, readHistory } from './since-reader.ts'
import { readSinceSidecar } from './since-record.ts'

/** How many of the vault's saves are looked through for one of this copy's. */
const ANCHOR_PAGE = 100
const OWN_SAVES = 2000

export type Anchor = { ok: true; cursor: SinceCursor; page?: HistoryPage }

/** The point where a copy last met the vault, which its news start from. */
export async function sinceAnchor({ root, id }: HostedProject): Promise<Anchor | Refused> {
  const position = await readPosition(root)
  const branch = position?.branchId?.toLowerCase() ?? ''
  if (!position || !/^[0-9a-f]{32}$/.test(branch)) {
    return refused('the branch of this copy is not known: sync it first')
  }
  const known = readSinceSidecar(root) ?? { tags: readCopy(root)?.version ?? 0, threads: 0 }
  if (position.remote) {
    const revision = position.remote.toLowerCase()
    return { ok: true, cursor: { branch, revision, number: position.remoteNumber ?? 0, ...known } }
  }
  const items = await readHistory(id, branch, ANCHOR_PAGE, 'the history').catch(() => [])
  const numbers = new Map(items.map(({ signature, number }) => [signature, number]))
  const own = items.length > 0 ? (await getHistoryWindowQuiet(root, 'current', OWN_SAVES)).rows : []
  const saves = [position.revision, ...own.map(({ signature }) => signature)].map(save => save.toLowerCase())
  const revision = saves.find(save => numbers.has(save))
  if (!revision) return refused('none of the saves of this copy is on the vault yet: push or sync it first')
  const cursor = { branch, revision, number: numbers.get(revision)!, ...known }
  return { ok: true, cursor, page: { branch, size: ANCHOR_PAGE, items } }
}
