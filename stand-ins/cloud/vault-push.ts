/*
 * Lands pushed saves on the branches of a vault, and puts stored saves and their differences into
 * the shapes that the cloud speaks in. A push lands at once through `landPush`, or is reported as
 * accepted there and merged later by `landAccepted`. Both merge only if branch and push have each
 * gone their own way. Both write the branch in the work given to `flushed` and call `access.moved`
 * after it, so that the cloud hears of a move once that work is done.
 */
import { type Branch, branchById, branchByName, keepBranch } from '../store/branches.ts'
import { flushed, type Store } from '../store/database.ts'
import { compareLists, EMPTY_LIST, nameChanges } from '../store/file-lists.ts'
import type { Offer, PushAnswer } from '../store/frames.ts'
import { type Merge, mergeSaves, saveMerge } from '../store/merge-saves.ts'
import { holds, metadataOf, needSave, type Save } from '../store/saves.ts'
import { keepSideBySide, makeRoom } from './keep-side-by-side.ts'
import type { AcceptedPush, BranchMove, PushJudgement, VaultAccess, VaultChange, VaultSave } from './vault-types.ts'

/**
 * Landing reads only repository and account; the transfer also compares the token when it looks up
 * an earlier judgement.
 */
export type Asker = { repository: string; account: string; token: string | undefined }

/**
 * Moves the branch to the pushed save, or merges it in, and tells the cloud. One that was deleted comes back with all that it
 * had.
 */
export function landPush(
  store: Store,
  asker: Asker,
  offer: Offer,
  judgement: PushJudgement & { take: true },
  access: VaultAccess,
): PushAnswer {
  const known = branchOnVault(store, offer)
  // A new branch takes id, name and start from the offer. Without a `latest` it can be neither
  // held nor behind, so the push becomes its first head.
  const branch: Branch = known ?? { ...offer.branch, latest: undefined, gone: false, remote: undefined }
  const before = branch.latest
  const isHeld = before !== undefined && holds(store, before, offer.head)
  // A deleted branch goes on even when it holds the save, because it still has to come back.
  if (isHeld && !branch.gone) return { outcome: 'nothing', branch: branch.id, latest: before }
  // Behind means that neither side holds the other. With the branch at C, made on B, a push of D,
  // also made on B, is behind; a push of E, made on C, is not, and the branch simply moves to E.
  const behind = before !== undefined && !isHeld && !holds(store, offer.head, before)
  if (behind && judgement.whenBehind === 'later') {
    // Nothing is written yet: the answer names the old head, and the merge is left to
    // `landAccepted`.
    access.accepted({ repository: asker.repository, account: asker.account, branch: branch.id, save: offer.head })
    return { outcome: 'accepted', branch: branch.id, latest: before }
  }
  const { head: latest, paths } = flushed(store, () => {
    // Besides a merge there are two cases: a deleted branch that holds the save keeps its own
    // head, which may be newer, and any other branch moves to the pushed save.
    const joined = behind
      ? joinBoth(store, branch, before, offer.head)
      : { head: isHeld ? before : offer.head, paths: [] }
    keepBranch(store, { ...branch, latest: joined.head, gone: false })
    return joined
  })
  const superposed = paths.length > 0 ? [offer.head] : []
  access.moved(moveOf(store, asker, branch, before, latest, { merged: [], superposed, superposedPaths: paths }))
  // A deleted branch at C that gets a push of its older save B comes back at C. That counts as
  // merged too, since the transfer then sends the saves that the pusher may lack.
  const bringsMore = behind || latest !== offer.head
  return { outcome: bringsMore ? 'merged' : 'pushed', branch: branch.id, latest }
}

export function branchOnVault(store: Store, { branch }: Offer): Branch | undefined {
  // The id goes first; a push with a fresh id but a known name lands on the branch that has that
  // name.
  return branchById(store, branch.id) ?? branchByName(store, branch.name)
}

/** Merges a push that was accepted earlier; what clashes is kept in both versions. */
export function landAccepted(store: Store, push: AcceptedPush, access: VaultAccess): void {
  const branch = branchById(store, push.branch)
  const before = branch?.latest
  // Landing the same push twice changes nothing and reports no move.
  if (!branch || (before !== undefined && holds(store, before, push.save))) return
  const { head: latest, paths } = flushed(store, () => {
    // Judged anew, since the branch may have moved while the push waited.
    const isBehind = before !== undefined && !holds(store, push.save, before)
    const joined = isBehind ? joinBoth(store, branch, before, push.save) : { head: push.save, paths: [] }
    keepBranch(store, { ...branch, latest: joined.head, gone: false })
    return joined
  })
  const superposed = paths.length > 0 ? [push.save] : []
  // The save is told in one of the two lists: as superposed if files clashed, else as merged.
  const merged = paths.length > 0 ? [] : [push.save]
  access.moved(moveOf(store, push, branch, before, latest, { merged, superposed, superposedPaths: paths }))
}

function moveOf(
  store: Store,
  { repository, account }: { repository: string; account: string },
  branch: Branch,
  before: string | undefined,
  head: string,
  landed: Pick<BranchMove, 'merged' | 'superposed' | 'superposedPaths'>,
): BranchMove {
  const { number } = needSave(store, head)
  return { repository, account, branch: branch.id, branchName: branch.name, before, head, number, ...landed }
}

/** Merges a pushed save into its branch; `paths` are files that clashed, which are kept in both versions. */
function joinBoth(store: Store, branch: Branch, before: string, pushed: string): { head: string; paths: string[] } {
  // The order counts: the branch's head first, the pushed save second, for `saveOnVault` takes the
  // author from `merge.theirs`.
  const merge = mergeSaves(store, needSave(store, before), needSave(store, pushed))
  makeRoom(store, merge)
  const paths = merge.merged.clashes.map(clash => clash.path)
  if (paths.length > 0) keepSideBySide(store, merge)
  return { head: saveOnVault(store, branch, merge).id, paths }
}

/** The vault saves a merge in the name of the person who pushed. */
function saveOnVault(store: Store, branch: Branch, merge: Merge): Save {
  return saveMerge(store, merge, { branch: branch.id, message: 'merge', by: metadataOf(merge.theirs, 'created-by') })
}

/** A save as the cloud's routes speak of it. */
export function vaultSave(save: Save): VaultSave {
  const all = Object.fromEntries(save.metadata)
  // The branch is taken out here because the save's own field gives it; what has no field of its
  // own stays in `metadata`, as text.
  const { message = '', timestamp = 0, 'created-by': createdBy, branch: _, ...rest } = all
  return {
    id: save.id,
    number: save.number,
    parents: save.parents,
    branch: save.branch,
    message: String(message),
    createdBy: createdBy === undefined ? undefined : String(createdBy),
    timestamp: Number(timestamp),
    metadata: Object.fromEntries(Object.entries(rest).map(([key, value]) => [key, String(value)])),
  }
}

/** What differs between two saves; `from` undefined compares with an empty project. */
export function vaultChanges(store: Store, from: string | undefined, to: string): VaultChange[] {
  const before = from === undefined ? EMPTY_LIST : needSave(store, from).files
  // A deleted file has no `after`, so its id is that of the content it had before.
  return nameChanges(compareLists(store, before, needSave(store, to).files)).map(change => ({
    path: change.path,
    action: change.action,
    ...(change.from === undefined ? {} : { from: change.from }),
    id: (change.after ?? change.before)!.id,
  }))
}
