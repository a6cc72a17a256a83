/*
 * Compares a project copy with its branch on the vault and says which side has saves that the
 * other lacks. Cases that can be settled on this computer come first; then the vault's newest save
 * is looked up in the copy's own line, and histories are counted side by side only where that
 * place gives no number. Errors end as a state with words, not as a rejection. The last known
 * branch of each copy is kept between checks to save waiting.
 */
import { REMOTE_GONE_WORDS } from '../cloud/gone-words.ts'
import { asFields, fieldsOf } from '../cloud/json-of.ts'
import { vaultGet } from '../cloud/vault-requests.ts'
import type { Position } from '../engine/history-records.ts'
import { repoIdAt } from '../engine/repo-id-at.ts'
import { hasDot } from '../engine/vault-paths.ts'
import { goneOnVault } from '../projects/gone-on-vault.ts'
import { markRemoteGone } from '../projects/project-fields.ts'
import { isPublished, projectOf, projectsNow } from '../projects/projects-file.ts'
import { unlessSilent, unreachableWhy, vaultReachable } from '../projects/reachability.ts'
import { historyPageQuiet } from './history-page.ts'
import { refreshIncoming } from './incoming.ts'
import { placeInLine } from './place-in-line.ts'
import { readPosition, topNumber } from './position.ts'
import { type VaultBranch, vaultBranch } from './vault-branch.ts'

const LOCAL_SAVES = 2000
/**
 * Also the most that `countApart` can report as behind.
 */
const VAULT_SAVES = 100
const GONE = `${REMOTE_GONE_WORDS} Publish it again to share it.`

export type Freshness = {
  state: 'local' | 'failed' | 'offline' | 'up-to-date' | 'behind' | 'ahead' | 'diverged'
  /** How many saves the vault has that are not in the working files, and the copy that are not on the vault. */
  behind: number
  ahead: number
  branch?: string
  error?: string
  checkedAt: number
  /** How long the check took. */
  ms: number
}

type Found = Pick<Freshness, 'state'> & Partial<Freshness>

/** The branch of each copy's last check, so that the next one can ask the vault before the position is known. */
const lastBranch = new Map<string, string>()

/** How the copy stands against the vault. */
export async function projectFreshness(copy: string): Promise<Freshness> {
  const started = Date.now()
  const found = await compare(copy).catch(
    (error): Found => ({ state: 'failed', error: String(error?.message ?? error).slice(0, 200) }),
  )
  // The zeros come before `found`, so a state that has counts replaces them and any other still
  // answers with both.
  return { behind: 0, ahead: 0, ...found, checkedAt: Date.now(), ms: Date.now() - started }
}

async function compare(copy: string): Promise<Found> {
  if (!hasDot(copy)) return { state: 'failed', error: 'this folder has no repository yet' }
  if (!isPublished(copy)) return { state: 'local' }
  // A copy already marked as gone is not asked about again while the mark stands.
  if (projectOf(projectsNow(), copy)?.remoteGoneAt) return { state: 'failed', error: GONE }
  const repository = repoIdAt(copy)
  if (!repository) return { state: 'local' }
  const expected = lastBranch.get(copy)
  // Runs while the position is being read. It may be dropped unawaited, which is harmless because
  // `asked` turns its errors into an answer and does not reject.
  const early = expected ? asked(copy, repository, expected) : undefined
  const position = await readPosition(copy)
  const branchId = position?.branchId?.toLowerCase()
  if (!position || !branchId) return { state: 'failed', error: 'the branch of this copy is not known: sync it first' }
  lastBranch.set(copy, branchId)
  // After a change of branch the early answer is about the old one, so the vault is asked a second
  // time.
  const onVault = await (branchId === expected && early ? early : asked(copy, repository, branchId))
  const found = await judge(copy, repository, position, branchId, onVault)
  return { branch: position.branchName, ...found }
}

/** The vault's branch, or why it could not be asked. */
async function asked(
  copy: string,
  repository: string,
  branchId: string,
): Promise<VaultBranch | { status: 0; why: string }> {
  try {
    const branch = await unlessSilent(copy, vaultBranch(repository, branchId))
    return branch ?? { status: 0, why: unreachableWhy(copy) ?? 'its host is silent' }
  } catch (error) {
    return { status: 0, why: error instanceof Error ? error.message : String(error) }
  }
}

async function judge(
  copy: string,
  repository: string,
  position: Position,
  branchId: string,
  onVault: Awaited<ReturnType<typeof asked>>,
): Promise<Found> {
  // Taken before the waits below, so the mark bears the time at which judging began.
  const askedAt = Date.now()
  if ('why' in onVault)
    return { state: (await vaultReachable(copy)) ? 'failed' : 'offline', error: onVault.why.slice(0, 200) }
  // A 404 may mean that just the branch is missing. The project is marked as gone only once
  // `goneOnVault` agrees; otherwise the next lines report the bare status.
  if ((onVault.status === 404 || onVault.status === 410) && (await goneOnVault(copy))) {
    markRemoteGone(copy, askedAt)
    return { state: 'failed', error: GONE }
  }
  if (onVault.status === 404) return { state: 'failed', error: 'the vault has no such branch, or you cannot open it' }
  if (onVault.status !== 200) return { state: 'failed', error: `the vault answered ${onVault.status}` }
  const { latest } = onVault
  const working = position.revision.toLowerCase()
  // At least 1, since this is used where the working files are not at the vault's newest save,
  // whatever the numbers say.
  const behind = (saves: number): Found => ({ state: 'behind', behind: Math.max(1, saves) })
  // The vault ends where the copy's line does, so nothing waits to be sent. With the tip at 12 and
  // the working files at 9, the copy is 3 behind.
  if (latest === position.tip.toLowerCase())
    return working === latest ? { state: 'up-to-date' } : behind(position.tipNumber - position.revisionNumber)
  const place = latest ? await placeInLine(copy, latest) : null
  if (latest && place === null) {
    // Not awaited, and its failure is dropped: the answer below does not depend on it.
    refreshIncoming(copy).catch(() => {})
    const counts = await countApart(copy, repository, branchId)
    return counts.ahead > 0 ? { state: 'diverged', ...counts } : behind(counts.behind)
  }
  // What the vault has was merged in here: its numbers run beside this copy's.
  if (place === 'merged in')
    return { state: 'ahead', ahead: Math.max(1, (await countApart(copy, repository, branchId)).ahead) }
  // 0 when the vault's branch names no newest save; every numbered save of the copy then counts as
  // ahead.
  const number = place ?? 0
  // With the copy's top number at 7 and the vault's newest save at 5, the copy is 2 ahead. That is
  // reported even if the working files are at an older save.
  const ahead = topNumber(position) - number
  if (ahead > 0) return { state: 'ahead', ahead }
  return working === latest || number === 0 ? { state: 'up-to-date' } : behind(number - position.revisionNumber)
}

/** Counts on both sides down to the first save they share. */
async function countApart(
  copy: string,
  repository: string,
  branchId: string,
): Promise<{ behind: number; ahead: number }> {
  // Pages follow the copy's own line; a window would count the saves of its other branches too.
  const [page, vault] = await Promise.all([historyPageQuiet(copy, null, LOCAL_SAVES), vaultSaves(repository, branchId)])
  const here = page.rows.filter(row => !row.side).map(row => row.signature.toLowerCase())
  const held = new Set(here)
  const onVault = new Set(vault)
  // An index serves as a count because the lists run from the newest save down. With e, d, b on
  // the vault and c, b, a here, b is shared: 2 behind, 1 ahead.
  const shared = vault.findIndex(id => held.has(id))
  return {
    behind: vault.length === 0 ? 1 : shared < 0 ? vault.length : Math.max(1, shared),
    ahead: Math.max(
      0,
      here.findIndex(id => onVault.has(id)),
    ),
  }
}

async function vaultSaves(repository: string, branchId: string): Promise<string[]> {
  try {
    const { items } = fieldsOf((await vaultGet(repository, `history?branch=${branchId}&limit=${VAULT_SAVES}`)).text)
    const ids = Array.isArray(items) ? items.map(item => String(asFields(item).signature ?? '').toLowerCase()) : []
    return ids.filter(id => id !== '')
  } catch {
    // A failed request gives an empty list, which `countApart` reports as 1 behind.
    return []
  }
}

export function resetForTests(): void {
  lastBranch.clear()
}
