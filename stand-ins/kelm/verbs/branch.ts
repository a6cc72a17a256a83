/*
 * Carries out the verbs under `branch`: it lists, describes, creates, archives, switches, merges
 * and pushes branches. `branch` picks the handler by the first word, and the handlers take their
 * own argument from the second. Work on the store alone runs wholly inside `readCopy` or
 * `changeCopy`. Merging and switching may have to wait for the vault, so they ask it first and
 * enter `changing` afterwards, reading the copy's position or branch anew in there.
 */
import { branchNameRefusal } from '../../../src/vault/rules/branch-name.ts'
import { type Branch, branchById, branchByName, branches, keepBranch } from '../../store/branches.ts'
import { atomically } from '../../store/database.ts'
import { newId } from '../../store/hashes.ts'
import { holds, needSave } from '../../store/saves.ts'
import type { Copy } from '../copy.ts'
import { tellLeftOut } from '../left-out.ts'
import { fillLinks } from '../links.ts'
import { abortMerge, mergeInto } from '../merge-into.ts'
import { latestSave, moveCopy, stopAtStaged } from '../move-copy.ts'
import { Failure } from '../output/failure.ts'
import { tellFailure } from '../output/tell-failure.ts'
import { tellProgress } from '../output/tell-progress.ts'
import { positionOf, setPosition } from '../position.ts'
import { isOnline, type Run } from '../run.ts'
import { tellSave } from '../save-staged.ts'
import { pushBranch } from '../vault/push-branch.ts'
import { learn, withVault } from '../vault/vault.ts'
import { changeCopy, changing, inCopy, readCopy } from '../with-copy.ts'

/**
 * Stands for the parent in `info` when a branch has no start.
 */
const NO_BRANCH = '0'.repeat(32)

/**
 * The wrapper sets how a handler may use the copy. `merge` and `switch` get just `inCopy` and call
 * `changing` themselves around the part that alters the copy.
 */
const VERBS: Record<string, (run: Run) => Promise<void>> = {
  archive: run => changeCopy(run, copy => archive(run, copy)),
  create: run => changeCopy(run, copy => create(run, copy)),
  info: run => readCopy(run, copy => info(run, copy)),
  list: run => readCopy(run, copy => list(run, copy)),
  merge: run => inCopy(run, copy => merge(run, copy)),
  push: run => inCopy(run, copy => push(run, copy)),
  switch: run => tellFailure(run.out, () => inCopy(run, copy => switchTo(run, copy))),
}

export async function branch(run: Run): Promise<void> {
  const [what = ''] = run.call.words
  // `hasOwn` keeps words such as "constructor" from finding something inherited. A missing word
  // becomes empty and ends in the failure below.
  const verb = Object.hasOwn(VERBS, what) ? VERBS[what] : undefined
  if (!verb) throw new Failure(`kelm has no verb "branch ${what}"`)
  await verb(run)
}

/** The branches here and then, online, every branch of the vault. */
async function list(run: Run, copy: Copy): Promise<void> {
  const { out } = run
  const isVaultsOnly = run.call.flags.has('--remote')
  const current = positionOf(copy).branch.id
  for (const one of isVaultsOnly ? [] : branches(copy.store)) {
    // Archived branches do appear in JSON, marked `archived`, while the plain list leaves them
    // out.
    if (out.json) out.record('branchListEntry', branchEntry(one, one.id === current, 'local'))
    else if (!one.gone) out.line(`${one.id === current ? '* ' : ''}${one.name}`)
  }
  if (!isOnline(run)) return
  // What is known here is said even when the vault keeps the run waiting to its end.
  out.flush()
  // The empty question names no branch, so `learn` leaves each `remote` here unchanged.
  const learnt = await withVault(run, copy, vault => learn(copy, vault, {}))
  for (const one of learnt.branches) {
    out.record('branchListEntry', branchEntry(one, false, 'remote'))
    // In plain output a vault branch whose name is known here was dealt with above, so it is
    // printed only under `--remote`, where the local loop was skipped.
    if (!out.json && (isVaultsOnly || !branchByName(copy.store, one.name))) out.line(one.name)
  }
}

function branchEntry(one: Branch, isCurrent: boolean, location: string): Record<string, unknown> {
  // `stack` has at most one entry, the point where the branch started; a branch without a start
  // gives an empty one.
  return {
    name: one.name,
    id: one.id,
    archived: one.gone,
    isCurrent,
    location,
    latest: one.latest ?? '',
    stack: one.start ? [{ branch: one.start.branch, revision: one.start.save }] : [],
  }
}

function info({ call, out }: Run, copy: Copy): void {
  const id = call.words[1]
  // Looks up by id alone, so a name is not found here; with no word it describes the branch the
  // copy is on.
  const one = id === undefined ? positionOf(copy).branch : branchById(copy.store, id)
  if (!one) throw new Failure(`there is no branch ${id} here`)
  out.record('branchInfo', {
    name: one.name,
    id: one.id,
    latest: one.latest ?? '',
    parent: one.start?.branch ?? NO_BRANCH,
  })
}

/** A branch at the working save. The copy stays where it is. */
function create({ call, out }: Run, copy: Copy): void {
  const name = branchName(call.words[1])
  if (branchByName(copy.store, name)) throw new Failure(`a branch named ${name} is here already`)
  const { branch: parent, save } = positionOf(copy)
  // In a copy without a save, `start` and `latest` both stay undefined, and the new branch is as
  // empty as its parent.
  const start = save && { branch: parent.id, save: save.id }
  const id = newId()
  atomically(copy.store, () =>
    keepBranch(copy.store, { id, name, latest: save?.id, start, gone: false, remote: undefined }),
  )
  out.line(`Created branch ${name}`)
}

/**
 * A missing name is checked as an empty one, so it meets the same rules as a name that was typed.
 */
function branchName(name = ''): string {
  const refusal = branchNameRefusal(name)
  if (refusal) throw new Failure(refusal)
  return name
}

async function switchTo(run: Run, copy: Copy): Promise<void> {
  const name = branchName(run.call.words[1])
  // The vault is asked only for a name unknown here. A branch that is here is switched to at its
  // latest save in this store, even when the vault has a newer one.
  if (isOnline(run) && !branchByName(copy.store, name)) await fetchBranch(run, copy, name)
  await changing(run, copy, () => {
    // Looked up inside `changing`, after the fetch: if the vault had no such branch either,
    // nothing was kept and the switch fails here.
    const target = branchByName(copy.store, name)
    if (!target) throw new Failure(`Invalid branch ${name}`)
    stopAtStaged(copy)
    const save = latestSave(copy, target)
    // `--bare` moves only the recorded position and skips `moveCopy`. A branch without a save
    // passes undefined on in both cases.
    if (run.call.flags.has('--bare')) atomically(copy.store, () => setPosition(copy, target, save?.id))
    else moveCopy(copy, target, save, 'stop', tellProgress(run.out))
  })
  await fillLinks(run, copy)
  tellLeftOut(run.out, copy)
  run.out.record('branchSwitchEnd', { name })
  if (!run.out.json) run.out.line(`Switched to branch ${name}`)
}

/** Makes a branch of the vault one of this copy's. */
async function fetchBranch(run: Run, copy: Copy, name: string): Promise<void> {
  const learnt = await withVault(run, copy, vault => learn(copy, vault, { branches: [name] }))
  const theirs = learnt.branches.find(one => one.name === name)
  // `learn` updates only branches that are already here, so a new one has to be kept by hand. Its
  // `latest` and `remote` start out equal, as nothing has been saved on it here.
  if (theirs) atomically(copy.store, () => keepBranch(copy.store, { ...theirs, remote: theirs.latest }))
}

/** Merges the vault's newest save of a branch into the one that this copy is on. */
async function merge(run: Run, copy: Copy): Promise<void> {
  const { words, values } = run.call
  const message = values.get('--message')
  const name = branchName(words[1])
  // With a message, "abort" is taken as the name of a branch to merge.
  if (name === 'abort' && message === undefined) {
    await changing(run, copy, () => abortMerge(copy))
    run.out.line('The merge was dropped')
    return
  }
  const learnt = isOnline(run)
    ? await withVault(run, copy, vault => learn(copy, vault, { branches: [name] }))
    : undefined
  // The vault's newest save wins over ours. Offline, or when the vault gives no save for that
  // name, the latest one here is used.
  const incoming = learnt?.branches.find(one => one.name === name)?.latest ?? branchByName(copy.store, name)?.latest
  if (incoming === undefined) throw new Failure(`there is no save on a branch named ${name}`)
  await changing(run, copy, () => {
    stopAtStaged(copy)
    const { branch, save } = positionOf(copy)
    // The copy must stand on the newest save of its branch. A branch with no save passes, as both
    // sides are undefined, and is turned away further down.
    if (save?.id !== branch.latest) throw new Failure('Branch has been advanced by another instance')
    // When our save already holds the incoming one there is nothing to merge, and no new save is
    // made.
    if (holds(copy.store, save?.id, incoming)) {
      run.out.line(`Already on branch ${branch.name}: it holds all of ${name}`)
      return
    }
    if (!save) throw new Failure(`${branch.name} holds no save yet: switch to ${name} instead`)
    // The default message steps in only when none was given; an empty one is passed on as it is.
    const merged = mergeInto(copy, needSave(copy.store, incoming), message ?? `merge ${name}`, values.get('--identity'))
    run.out.line(`Starting merge of branch ${name}`)
    run.out.line(`${merged.clashes} conflicted`)
    // A merge may come back without a save, and then only the count of clashes is told.
    if (merged.save) tellSave(run.out, merged.save)
  })
}

async function push(run: Run, copy: Copy): Promise<void> {
  const word = run.call.words[1] ?? ''
  // The id is tried before the name, so a word that is one branch's id and another's name means
  // the former.
  const one = branchById(copy.store, word) ?? branchByName(copy.store, word)
  if (!one) throw new Failure(`there is no branch ${word} here`)
  await withVault(run, copy, vault => pushBranch(run, copy, vault, one))
}

function archive({ call, out }: Run, copy: Copy): void {
  const target = branchByName(copy.store, call.words[1] ?? '')
  if (!target) throw new Failure(`branch ${call.words[1] ?? ''} was not found`)
  if (target.id === positionOf(copy).branch.id)
    throw new Failure('this copy stands on that branch: switch to another one first')
  // The branch stays in the store with `gone` set; its saves and start are kept as they were.
  atomically(copy.store, () => keepBranch(copy.store, { ...target, gone: true }))
  out.line(`Archived branch ${target.name}`)
}
