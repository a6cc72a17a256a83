import { messageOf } from '../../base/texts.ts'
import { answeredWords } from '../cloud/ask-cloud.ts'
import { KEPT_OFF_WORDS, REMOTE_GONE_WORDS } from '../cloud/no-cloud-words.ts'
import { type HostedAddress, resolveHostedAddress } from '../cloud/resolve-address.ts'
import { SIGN_IN_FIRST } from '../cloud/vault-requests.ts'
import { signInKnown } from '../cloud/vault-tokens.ts'
import type { Position } from '../engine/history-records.ts'
import { cutKelm } from '../engine/output/error-words.ts'
import { tellLiveChanged } from '../engine/tree-changes.ts'
import { vaultRemoteRefusal } from '../engine/vault-address.ts'
import { hasDot, NO_REPOSITORY, repoIdAt } from '../engine/vault-paths.ts'
import { clearRemoteGone, goneOnVault, markRemoteGone, takenDownReason, whyGone } from '../projects/gone-on-vault.ts'
import { isPublished, projectOf, projectsNow } from '../projects/projects-file.ts'
import { unlessSilent, unreachableWhy, vaultReachable } from '../projects/wait-for-cloud.ts'
import { runtime } from '../turns/runtime.ts'
import { noteUpToDate, refreshIncoming } from './incoming.ts'
import { readPosition, topNumber } from './position.ts'
import { type VaultBranch, vaultBranch } from './read-branches.ts'
import { savesApart } from './saves-apart.ts'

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
const freshnessBranch = new Map<string, string>()

/** How the copy stands against the vault. */
export async function projectFreshness(root: string): Promise<Freshness> {
  const started = Date.now()
  const found = await compare(root).catch(
    (error): Found => ({ state: 'failed', error: String(error?.message ?? error).slice(0, 200) }),
  )
  return { behind: 0, ahead: 0, ...found, checkedAt: Date.now(), ms: Date.now() - started }
}

async function compare(root: string): Promise<Found> {
  if (!hasDot(root)) return { state: 'failed', error: NO_REPOSITORY }
  if (!isPublished(root)) return { state: 'local' }
  const repository = repoIdAt(root)
  if (!repository) return { state: 'local' }
  // The cloud in use may have the project, too, which this copy does not go to.
  if (vaultRemoteRefusal(root, [])) return { state: 'failed', error: KEPT_OFF_WORDS }
  if (projectOf(projectsNow(), root)?.remoteGoneAt) {
    // A deleted project may be back, and somebody who was taken off one may be on it again.
    const found = await resolveHostedAddress(repository)
    if (!found.ok) return gone(root, found)
    clearRemoteGone(root)
  }
  const expected = freshnessBranch.get(root)
  const early = expected ? asked(root, repository, expected) : undefined
  const position = await readPosition(root)
  const branchId = position?.branchId?.toLowerCase()
  if (!position || !branchId) return { state: 'failed', error: 'the branch of this copy is not known: sync it first' }
  freshnessBranch.set(root, branchId)
  const onVault = await (branchId === expected && early ? early : asked(root, repository, branchId))
  const found = await judge(root, position, onVault)
  return { branch: position.branchName, ...found }
}

async function gone(root: string, known?: HostedAddress): Promise<Found> {
  const why = await whyGone(root, known)
  return { state: 'failed', error: why === REMOTE_GONE_WORDS ? `${why} Publish it again to share it.` : why }
}

/** The vault's branch, or why it could not be asked. */
async function asked(
  root: string,
  repository: string,
  branchId: string,
): Promise<VaultBranch | { status: 0; why: string; failedAt?: number }> {
  try {
    const branch = await unlessSilent(root, vaultBranch(repository, branchId))
    return branch ?? { status: 0, why: unreachableWhy(root) ?? 'its host is silent' }
  } catch (error) {
    return { status: 0, why: messageOf(error), failedAt: Date.now() }
  }
}

async function judge(root: string, position: Position, onVault: Awaited<ReturnType<typeof asked>>): Promise<Found> {
  const askedAt = Date.now()
  if ('why' in onVault) {
    // Who is signed in and gets no token is not on the project.
    const error = onVault.why === SIGN_IN_FIRST && signInKnown() ? KEPT_OFF_WORDS : onVault.why
    // A host that was seen a moment ago may have gone away since.
    const isThere = await vaultReachable(root, onVault.failedAt)
    return { state: isThere ? 'failed' : 'offline', error: cutKelm(error, 0, 200) }
  }
  if ((onVault.status === 404 || onVault.status === 410) && (await goneOnVault(root))) {
    markRemoteGone(root, askedAt)
    return gone(root)
  }
  if (onVault.status === 404) return { state: 'failed', error: 'the vault has no such branch, or you cannot open it' }
  const takenDown = onVault.status === 403 ? await takenDownReason(root, null) : null
  if (onVault.status !== 200) return { state: 'failed', error: takenDown ?? answeredWords(onVault) }
  const { latest } = onVault
  if (!latest) return { state: 'ahead', ahead: topNumber(position) }
  const apart = await savesApart(root, position.tip.toLowerCase(), latest)
  // The vault's newest save can be neither read here nor there.
  if (!apart) return { state: 'behind', behind: 1 }
  const [ahead, behind] = [apart.one.length, apart.other.length]
  if (behind > 0) {
    if (runtime.get(root)?.incoming?.[0]?.signature !== latest) refreshIncoming(root).catch(() => {})
    return { state: ahead > 0 ? 'diverged' : 'behind', behind, ahead }
  }
  if (runtime.get(root)?.incoming?.length) {
    // What others sent came by another way than a sync, as with a merge that somebody ended.
    noteUpToDate(root)
    tellLiveChanged(root)
  }
  if (ahead > 0) return { state: 'ahead', ahead }
  if (position.revision.toLowerCase() === latest) return { state: 'up-to-date' }
  return { state: 'behind', behind: Math.max(1, position.tipNumber - position.revisionNumber) }
}
