import { type Branch, branches } from '../../store/branches.ts'
import { holds, needSave, type Save } from '../../store/saves.ts'
import type { Copy } from '../copy.ts'
import { Failure } from '../failure.ts'
import { findSave } from '../find-save.ts'
import { fillLinks } from '../links.ts'
import { mergeInto } from '../merge-into.ts'
import { type Edits, latestSave, moveCopy, stopAtStaged } from '../move-copy.ts'
import { positionOf } from '../position.ts'
import { changing, inCopy, type Run } from '../run.ts'
import { isOnline } from '../run-context.ts'
import { learn, withVault } from '../vault.ts'

const NONE = '0'.repeat(64)

/** Brings the vault's new saves and moves the copy to the branch's newest, or to the save that is named. */
export async function sync(run: Run): Promise<void> {
  const { flags, values, words } = run.call
  await inCopy(run, async copy => {
    if (values.has('--view')) {
      const { syncView } = await import('../sync-view.ts')
      await syncView(run, copy)
      return
    }
    const named = words[0] === '@LATEST' ? undefined : words[0]
    if (isOnline(run) && (named === undefined || !isHere(copy, named))) await hearVault(run, copy, named)
    await changing(run, copy, () => {
      if (flags.has('--reset')) reset(run, copy, named)
      else if (named !== undefined) goTo(run, copy, findSave(copy, named), 'stop')
      else if (flags.has('--forward-changes')) forward(run, copy)
      else follow(run, copy)
    })
    await fillLinks(run, copy)
  })
}

function isHere(copy: Copy, word: string): boolean {
  try {
    return findSave(copy, word) !== undefined
  } catch {
    return false
  }
}

async function hearVault(run: Run, copy: Copy, save: string | undefined): Promise<void> {
  const { branch } = positionOf(copy)
  try {
    await withVault(run, copy, async vault => {
      const learnt = await learn(copy, vault, {
        branches: [branch.name],
        ...(save === undefined ? {} : { saves: [save] }),
      })
      const theirs = learnt.branches.find(one => one.id === branch.id || one.name === branch.name)
      run.out.line(`Remote latest revision is ${theirs?.latest ?? NONE}`)
    })
  } catch (error) {
    // Catching up is also for projects that no vault knows.
    if (!run.call.flags.has('--forward-changes')) throw error
  }
}

/** To the newest save of the branch, the vault's or this copy's; when both have saves of their own, a merge. */
function follow(run: Run, copy: Copy): void {
  const { branch, save } = positionOf(copy)
  const { latest, remote } = branch
  if (run.env.KELM_SYNC_FAST_FORWARD_ONLY === '1' && latest !== undefined && !holds(copy.store, remote, latest)) {
    throw new Failure("Not a fast-forward: the remote does not hold this copy's saves yet")
  }
  stopAtStaged(copy)
  if (remote === undefined || holds(copy.store, latest, remote)) {
    goTo(run, copy, latestSave(copy, branch), 'stop')
    return
  }
  const theirs = needSave(copy.store, remote)
  if (latest === undefined || holds(copy.store, remote, latest)) {
    goTo(run, copy, theirs, 'stop')
    return
  }
  if (save?.id !== latest) goTo(run, copy, latestSave(copy, branch), 'stop')
  run.out.line(`Starting merge of branch ${branch.name}`)
  const merged = mergeInto(copy, theirs, 'merge')
  if (merged.clashes.length > 0) {
    throw new Failure(
      `${merged.clashes.length} files are in conflict`,
      merged.clashes.map(path => `in conflict: ${path}`),
    )
  }
  run.out.line(`Synchronizing to revision ${merged.save!.number}`)
}

/** To the newest save, past unsaved edits, which stay in the folder. */
function forward(run: Run, copy: Copy): void {
  const { branch, save } = positionOf(copy)
  stopAtStaged(copy)
  const ahead =
    branch.remote !== undefined && (branch.latest === undefined || holds(copy.store, branch.remote, branch.latest))
  const target = ahead ? needSave(copy.store, branch.remote!) : latestSave(copy, branch)
  if (save && !holds(copy.store, target?.id, save.id)) {
    throw new Failure('this copy stands on a save that its branch does not hold: sync to merge it first')
  }
  goTo(run, copy, target, 'keep')
}

/** The working files become those of a save, whatever lies on disk. */
function reset(run: Run, copy: Copy, named: string | undefined): void {
  const { branch } = positionOf(copy)
  if (named !== undefined) {
    const save = findSave(copy, named)
    moveCopy(copy, branchFor(copy, save, true), save, 'drop')
    run.out.line(`Synchronizing to revision ${save.number}`)
    return
  }
  const save = branch.remote === undefined ? latestSave(copy, branch) : needSave(copy.store, branch.remote)
  moveCopy(copy, { ...branch, latest: save?.id }, save, 'clean')
  if (save) run.out.line(`Synchronizing to revision ${save.number}`)
}

function goTo(run: Run, copy: Copy, save: Save | undefined, edits: Edits): void {
  const position = positionOf(copy)
  const branch = save ? branchFor(copy, save, false) : position.branch
  if (save?.id === position.save?.id && branch.id === position.branch.id) {
    if (branch.latest !== position.branch.latest) moveCopy(copy, branch, save, 'keep')
    run.out.line(`Already on branch ${branch.name}`)
    return
  }
  stopAtStaged(copy)
  moveCopy(copy, branch, save, edits)
  run.out.line(`Synchronizing to revision ${save?.number ?? 0}`)
}

/** The branch on which a copy stands on this save: its own when that holds it, or grows to it, else one that does. */
function branchFor(copy: Copy, save: Save, fixed: boolean): Branch {
  const { store } = copy
  const { branch } = positionOf(copy)
  if (holds(store, branch.latest, save.id)) return branch
  const grows = branch.latest === undefined || holds(store, save.id, branch.latest)
  const isOurs = save.branch === branch.id || holds(store, branch.remote, save.id)
  if (isOurs || grows) return grows && (!fixed || branch.latest === undefined) ? { ...branch, latest: save.id } : branch
  const others = branches(store).filter(one => !one.gone)
  return others.find(one => holds(store, one.latest, save.id)) ?? others.find(one => one.id === save.branch) ?? branch
}
