import { type Branch, branches } from '../../store/branches.ts'
import type { Learnt } from '../../store/frames.ts'
import { holds, NO_SAVE, needSave, type Save } from '../../store/saves.ts'
import { bringLeftOut } from '../bring-left-out.ts'
import type { Copy } from '../copy.ts'
import type { Replacement } from '../disk/write-files.ts'
import { findSave } from '../find-save.ts'
import { tellLeftOut } from '../left-out.ts'
import { fillLinks } from '../links.ts'
import { type MergeResult, mergeInto } from '../merge-into.ts'
import { type Edits, latestSave, moveCopy, stopAtStaged } from '../move-copy.ts'
import { Failure } from '../output/failure.ts'
import { tellProgress } from '../output/tell-progress.ts'
import { positionOf } from '../position.ts'
import { isOnline, type Run } from '../run.ts'
import { bringIntoView, syncView } from '../sync-view.ts'
import { learn, OutOfReach, TokenRefused, withVault } from '../vault/vault.ts'
import { changing, inCopy } from '../with-copy.ts'

/** Brings the vault's new saves and moves the copy to the branch's newest, or to the save that is named. */
export async function sync(run: Run): Promise<void> {
  const { flags, values, words } = run.call
  await inCopy(run, async copy => {
    if (values.has('--view')) {
      await syncView(run, copy)
      if (!flags.has('--dry-run')) await fillLinks(run, copy)
      return
    }
    const named = words[0] === '@LATEST' ? undefined : words[0]
    if (isOnline(run) && (named === undefined || !isHere(copy, named))) await hearVault(run, copy, named)
    const done = await changing(run, copy, () => {
      if (flags.has('--reset')) return reset(run, copy, named)
      stopAtStaged(copy)
      if (named !== undefined) return goTo(run, copy, findSave(copy, named), 'stop')
      return flags.has('--forward-changes') ? forward(run, copy) : follow(run, copy)
    })
    await changing(run, copy, () => bringIntoView(copy, isOnline(run)))
    await bringLeftOut(run, copy)
    const linksMoved = await fillLinks(run, copy)
    tellLeftOut(run.out, copy)
    run.out.line(linksMoved && done.startsWith(ALREADY) ? 'Calculating deltas of links' : done)
  })
}

/** Callers take this line to mean that no file has moved. */
const ALREADY = 'Already on branch'

function isHere(copy: Copy, word: string): boolean {
  try {
    return findSave(copy, word) !== undefined
  } catch {
    return false
  }
}

async function hearVault(run: Run, copy: Copy, save: string | undefined): Promise<void> {
  const { branch } = positionOf(copy)
  const wanted = { branches: [branch.name], ...(save === undefined ? {} : { saves: [save] }) }
  const heard = ({ branches }: Learnt) => {
    const theirs = branches.find(one => one.id === branch.id || one.name === branch.name)
    run.out.line(`Remote latest revision is ${theirs?.latest ?? NO_SAVE}`)
  }
  try {
    await withVault(run, copy, vault => learn(copy, vault, wanted, heard))
  } catch (error) {
    // Catching up is also for projects that no vault knows, and without the vault.
    if (!run.call.flags.has('--forward-changes') || error instanceof TokenRefused) throw error
    if (error instanceof OutOfReach)
      run.out.line('could not read remote revision: synchronizing against local history only')
  }
}

/** To the newest save of the branch, the vault's or this copy's; when both have saves of their own, a merge. */
function follow(run: Run, copy: Copy): string {
  const { branch, save } = positionOf(copy)
  const { latest, remote } = branch
  if (run.env.KELM_SYNC_FAST_FORWARD_ONLY === '1' && latest !== undefined && !holds(copy.store, remote, latest)) {
    throw new Failure("Not a fast-forward: the remote does not hold this copy's saves yet")
  }
  if (remote === undefined || holds(copy.store, latest, remote))
    return goTo(run, copy, latestSave(copy, branch), 'stop')
  const theirs = needSave(copy.store, remote)
  if (latest === undefined || holds(copy.store, remote, latest)) return goTo(run, copy, theirs, 'stop')
  const merged = mergeAtTip(run, copy, save, theirs)
  const merging = `Starting merge of branch ${branch.name}`
  if (merged.clashes > 0) throw new Failure(`${merged.clashes} files are in conflict`, [merging])
  run.out.line(merging)
  return movedTo(merged.save)
}

/** A merge is made from the branch's newest save; a copy that stood on an older one goes back there when it fails. */
function mergeAtTip(run: Run, copy: Copy, stood: Save | undefined, theirs: Save): MergeResult {
  const { branch } = positionOf(copy)
  if (stood?.id === branch.latest) return mergeInto(copy, theirs, 'merge')
  goTo(run, copy, latestSave(copy, branch), 'stop')
  try {
    return mergeInto(copy, theirs, 'merge')
  } catch (error) {
    moveCopy(copy, branch, stood, 'keep')
    throw error
  }
}

function movedTo(save: Save | undefined): string {
  return `Synchronizing to revision ${save?.number ?? 0}`
}

/** To the newest save, past unsaved edits, which stay in the folder. */
function forward(run: Run, copy: Copy): string {
  const { branch, save } = positionOf(copy)
  const ahead =
    branch.remote !== undefined && (branch.latest === undefined || holds(copy.store, branch.remote, branch.latest))
  const target = ahead ? needSave(copy.store, branch.remote!) : latestSave(copy, branch)
  if (save && !holds(copy.store, target?.id, save.id)) {
    throw new Failure('this copy stands on a save that its branch does not hold: sync to merge it first')
  }
  return goTo(run, copy, target, 'keep')
}

/** The working files become those of a save, whatever lies on disk. */
function reset(run: Run, copy: Copy, named: string | undefined): string {
  const { branch, save: stood } = positionOf(copy)
  const tell = tellProgress(run.out)
  const moved = (files: Replacement[], save: Save | undefined) =>
    files.length === 0 && save?.id === stood?.id ? `${ALREADY} ${branch.name}` : movedTo(save)
  if (named !== undefined) {
    const save = findSave(copy, named)
    const on = branchFor(copy, save)
    return moved(moveCopy(copy, on.latest === undefined ? { ...on, latest: save.id } : on, save, 'drop', tell), save)
  }
  const save = branch.remote === undefined ? latestSave(copy, branch) : needSave(copy.store, branch.remote)
  return moved(moveCopy(copy, { ...branch, latest: save?.id }, save, 'clean', tell), save)
}

function goTo(run: Run, copy: Copy, save: Save | undefined, edits: Edits): string {
  const position = positionOf(copy)
  const on = save ? branchFor(copy, save) : position.branch
  const branch = save && growsTo(copy, on, save) ? { ...on, latest: save.id } : on
  const isThere = save?.id === position.save?.id && branch.id === position.branch.id
  if (isThere && branch.latest === position.branch.latest) return `${ALREADY} ${branch.name}`
  moveCopy(copy, branch, save, edits, tellProgress(run.out))
  return isThere ? `${ALREADY} ${branch.name}` : movedTo(save)
}

/**
 * A branch grows to a save of its own that holds its newest one. Whoever only looks at another branch's save would bring
 * that branch into this one, for everybody.
 */
function growsTo({ store }: Copy, { id, latest, remote }: Branch, save: Save): boolean {
  if (latest === undefined) return true
  const isOwn = save.branch === id || holds(store, remote, save.id)
  return isOwn && latest !== save.id && holds(store, save.id, latest)
}

/** The branch on which a copy stands on this save: its own when that has it, else one that does. */
function branchFor(copy: Copy, save: Save): Branch {
  const { store } = copy
  const { branch } = positionOf(copy)
  const isOurs = (one: Branch) => holds(store, one.latest, save.id) || holds(store, one.remote, save.id)
  if (isOurs(branch) || save.branch === branch.id || branch.latest === undefined) return branch
  const others = branches(store).filter(one => !one.gone)
  return others.find(isOurs) ?? others.find(one => one.id === save.branch) ?? branch
}
