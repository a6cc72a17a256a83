import { isId } from '../../src/base/ids.ts'
import { type Branch, branchById, branchByName, keepBranch } from '../store/branches.ts'
import { flushed, type Store, sql } from '../store/database.ts'
import { compareLists, EMPTY_LIST, nameChanges } from '../store/file-lists.ts'
import type { Offer, PushAnswer } from '../store/frames.ts'
import { type Merge, mergeSaves, saveMerge } from '../store/merge-saves.ts'
import { holds, metadataOf, needSave, type Save } from '../store/saves.ts'
import { keepSideBySide, makeRoom } from './keep-side-by-side.ts'
import type {
  AcceptedPush,
  BranchMove,
  PushAsked,
  PushJudgement,
  VaultAccess,
  VaultChange,
  VaultSave,
} from './vault-types.ts'

type Asker = { repository: string; account: string; token: string | undefined }

/** The vault's word on an offered push whose saves are here; undefined when it may land. */
export async function refusalOf(
  store: Store,
  asker: Asker,
  offer: Offer,
  saves: Save[],
  access: VaultAccess,
): Promise<{ refusal: string } | { judgement: PushJudgement & { take: true }; before: string | undefined }> {
  // People and routes name a branch by its name too: an id that reads as one would stand for another branch.
  if (!isId(offer.branch.id)) return { refusal: 'that is no id of a branch' }
  const known = branchOnVault(store, offer)
  const before = known?.latest
  if (before === undefined && !offer.unchecked && !(await startsWell(store, asker, offer, access))) {
    return { refusal: 'the save it starts from is not on that branch of the vault' }
  }
  if (before !== undefined && holds(store, before, offer.head)) return { judgement: { take: true }, before }
  const behind = before !== undefined && !holds(store, offer.head, before)
  const merged = behind ? mergeSaves(store, needSave(store, before), needSave(store, offer.head)).merged : undefined
  // A file against a folder is left for a person, as a clash is.
  const clashes = (merged?.clashes.map(clash => clash.path) ?? []).concat(merged?.blocked ?? [])
  const back = erasedComingBack(store, before, offer)
  const { bringBack } = offer
  const unwanted = bringBack === true ? [] : back.filter(({ path }) => !bringBack.includes(path))
  if (unwanted.length > 0) {
    const paths = unwanted.map(({ path }) => path).join(', ')
    return { refusal: `this save brings back ${paths}, erased from history: name them to bring them back` }
  }
  const asked: PushAsked = {
    ...asker,
    branch: known?.id ?? offer.branch.id,
    branchName: known?.name ?? offer.branch.name,
    before,
    head: offer.head,
    saves: saves.map(vaultSave),
    changes: vaultChanges(store, before, offer.head),
    behind,
    clashes,
  }
  const judgement = await access.judge(asked)
  if (!judgement.take) return { refusal: judgement.message }
  if (behind && !offer.mayMerge) return { refusal: 'not a fast-forward: the branch moved on' }
  if (behind && judgement.whenBehind === 'diverged') return { refusal: 'the branch has diverged: sync to merge' }
  if (merged?.blocked !== undefined || (clashes.length > 0 && judgement.whenBehind !== 'later')) {
    return { refusal: 'fast-forward merge has conflicts: sync and merge locally' }
  }
  // What may come back is content like any other from now on.
  for (const { hash } of back) sql(store, 'delete from erased where hash = ?').run(hash)
  return { judgement, before }
}

/**
 * Whether a new branch may begin where it does: on a save that its parent holds. Saves that the parent does not take
 * from this person come with the branch, which is how they reach others.
 */
async function startsWell(
  store: Store,
  asker: Asker,
  { branch: { start } }: Offer,
  access: VaultAccess,
): Promise<boolean> {
  if (!start) return true
  const parent = branchById(store, start.branch)
  // Nobody can send a deleted branch first: that would bring it back.
  if (parent?.gone || holds(store, parent?.latest, start.save)) return true
  if (!parent) return false
  const { id, name, latest } = parent
  const { take } = await access.judge({
    ...{ ...asker, branch: id, branchName: name, before: latest, head: start.save },
    ...{ saves: [], changes: vaultChanges(store, latest, start.save), behind: false, clashes: [] },
  })
  return !take
}

function branchOnVault(store: Store, { branch }: Offer): Branch | undefined {
  return branchById(store, branch.id) ?? branchByName(store, branch.name)
}

function erasedComingBack(store: Store, before: string | undefined, offer: Offer): { path: string; hash: string }[] {
  if (!sql(store, 'select 1 from erased limit 1').get()) return []
  const isErased = sql(store, 'select 1 from erased where hash = ?')
  const from = before === undefined ? EMPTY_LIST : needSave(store, before).files
  const found: { path: string; hash: string }[] = []
  for (const { path, after } of compareLists(store, from, needSave(store, offer.head).files)) {
    if (after && isErased.get(after.hash)) found.push({ path, hash: after.hash })
  }
  return found
}

/** Moves the branch to the pushed save, or merges it in, and tells the cloud. */
export function landPush(
  store: Store,
  asker: Asker,
  offer: Offer,
  judgement: PushJudgement & { take: true },
  access: VaultAccess,
): PushAnswer {
  const known = branchOnVault(store, offer)
  const branch: Branch = known ?? { ...offer.branch, latest: undefined, gone: false, remote: undefined }
  const before = branch.latest
  if (before !== undefined && holds(store, before, offer.head)) {
    return { outcome: 'nothing', branch: branch.id, latest: before }
  }
  const behind = before !== undefined && !holds(store, offer.head, before)
  if (behind && judgement.whenBehind === 'later') {
    access.accepted({ repository: asker.repository, account: asker.account, branch: branch.id, save: offer.head })
    return { outcome: 'accepted', branch: branch.id, latest: before }
  }
  const latest = flushed(store, () => {
    const pushed = needSave(store, offer.head)
    const head = behind ? saveOnVault(store, branch, mergeSaves(store, needSave(store, before), pushed)).id : pushed.id
    keepBranch(store, { ...branch, latest: head, gone: false })
    return head
  })
  access.moved(moveOf(store, asker, branch, before, latest, { merged: [], superposed: [], superposedPaths: [] }))
  return { outcome: behind ? 'merged' : 'pushed', branch: branch.id, latest }
}

/** Merges a push that was accepted earlier; what clashes is kept in both versions. */
export function landAccepted(store: Store, push: AcceptedPush, access: VaultAccess): void {
  const branch = branchById(store, push.branch)
  const before = branch?.latest
  if (!branch || (before !== undefined && holds(store, before, push.save))) return
  let paths: string[] = []
  const latest = flushed(store, () => {
    let head = push.save
    if (before !== undefined && !holds(store, head, before)) {
      const merge = mergeSaves(store, needSave(store, before), needSave(store, head))
      makeRoom(store, merge)
      paths = merge.merged.clashes.map(clash => clash.path)
      if (paths.length > 0) keepSideBySide(store, merge)
      head = saveOnVault(store, branch, merge).id
    }
    keepBranch(store, { ...branch, latest: head })
    return head
  })
  const superposed = paths.length > 0 ? [push.save] : []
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

/** The vault saves a merge in the name of the person who pushed. */
function saveOnVault(store: Store, branch: Branch, merge: Merge): Save {
  return saveMerge(store, merge, { branch: branch.id, message: 'merge', by: metadataOf(merge.theirs, 'created-by') })
}

/** A save as the cloud's routes speak of it. */
export function vaultSave(save: Save): VaultSave {
  const all = Object.fromEntries(save.metadata)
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
  return nameChanges(compareLists(store, before, needSave(store, to).files)).map(change => ({
    path: change.path,
    action: change.action,
    ...(change.from === undefined ? {} : { from: change.from }),
    id: (change.after ?? change.before)!.id,
  }))
}
