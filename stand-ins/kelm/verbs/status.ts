/*
 * Reports where a copy stands: its branch and save, the vault's newest save, staged changes,
 * changed links and open clashes. `status` recovers the copy first, asks the vault if the run is
 * online, and then reads the position for the report. What the vault said travels as a `Heard`,
 * which decides whether a remote save may be named and whether the run fails in the end. The scan
 * of the whole folder happens only with `--scan`.
 */
import { openToRead, whenFree } from '../../store/database.ts'
import { getSave, holds, NO_SAVE } from '../../store/saves.ts'
import { openClashes } from '../clashes.ts'
import { contentRules } from '../content-rules.ts'
import type { Copy } from '../copy.ts'
import { recover } from '../disk/replace-files.ts'
import { keepScan, scan, type Unsavable } from '../disk/scan.ts'
import { tellLeftOut } from '../left-out.ts'
import { linkedEdits } from '../linked-edits.ts'
import { asFailure, type Failure } from '../output/failure.ts'
import { tellUnsavable } from '../output/tell-unsavable.ts'
import { positionOf, waitingMerge, workingFiles } from '../position.ts'
import { isOnline, type Run } from '../run.ts'
import { changedLinks, stagedFiles } from '../staged.ts'
import { learn, OutOfReach, withVault } from '../vault/vault.ts'
import { inCopy } from '../with-copy.ts'

export async function status(run: Run): Promise<void> {
  const tell = async (copy: Copy) => {
    recover(copy)
    const heard: Heard = isOnline(run) ? await hear(run, copy) : { available: 0, authorized: 0 }
    // Online, the vault's save is named only on the vault's own word: copies are removed on it.
    const remote = isOnline(run) && !heard.authorized ? undefined : positionOf(copy).branch.remote
    if (run.out.json) record(run, copy, heard, remote)
    else lines(run, copy, remote)
    const isWhole = run.call.flags.has('--scan')
    if (isWhole) tellUnsavable(run.out, lookForUnsavable(copy))
    if (isWhole || run.out.json) tellLeftOut(run.out, copy)
    if (heard.isBranchGone && !run.out.json) run.out.line('Remote branch does not exist')
    // Thrown last, so that a refused caller still gets the copy's own state before the run fails.
    if (heard.failure) throw heard.failure
  }
  await inCopy(run, tell, openToRead)
}

/** Goes through the whole folder, which most callers of `status` have no time for. */
function lookForUnsavable(copy: Copy): Unsavable[] {
  const rules = contentRules(copy)
  // The empty path stands for the whole project, as it does in `stage`.
  const found = scan(copy, rules, workingFiles(copy), [''])
  // The report below is built from `found` itself and does not depend on the scan having been
  // kept.
  whenFree(copy.store, () => keepScan(copy, found))
  return [...found.unsavable, ...linkedEdits(copy, rules)]
}

/**
 * The numbers go into the JSON record as they are. `available: 1` with `authorized: 0` covers
 * every error other than `OutOfReach`, and then `failure` is set.
 */
type Heard = { available: 0 | 1; authorized: 0 | 1; isBranchGone?: boolean; failure?: Failure }

/** Asks the vault where it stands now. Out of reach, the copy's own lines are all there is to say, and at once. */
async function hear(run: Run, copy: Copy): Promise<Heard> {
  const { branch } = positionOf(copy)
  const patience = { refusedMs: 0, silentMs: 3000, stillMs: 4000 }
  try {
    const learnt = await withVault(run, copy, vault => learn(copy, vault, { branches: [branch.name] }), patience)
    // Name or id is enough, so a branch that matches in just one of them still counts as present.
    if (learnt.branches.some(one => one.name === branch.name || one.id === branch.id))
      return { available: 1, authorized: 1 }
    // A project that was only just made there has no branch yet.
    if (branch.remote === undefined && learnt.branches.length === 0) return { available: 1, authorized: 1 }
    // Reached when this copy knows a remote save of the branch, or when the vault listed only
    // other branches.
    return { available: 1, authorized: 1, isBranchGone: true }
  } catch (error) {
    // No `failure` here: being out of reach lets `status` finish normally with what the copy
    // knows.
    if (error instanceof OutOfReach) return { available: 0, authorized: 0 }
    return { available: 1, authorized: 0, failure: asFailure(error) }
  }
}

function record({ out }: Run, copy: Copy, heard: Heard, remote: string | undefined): void {
  const { branch, save } = positionOf(copy)
  // No id, or an id whose save is not in the store, gives 0.
  const numberOf = (id: string | undefined) => (id === undefined ? 0 : (getSave(copy.store, id)?.number ?? 0))
  // A branch without a newest save is not ahead. `remote` is the caller's filtered value, not the
  // one stored on the branch.
  const isAhead = branch.latest !== undefined && !holds(copy.store, remote, branch.latest)
  out.record('repositoryStatusRevision', {
    revision: save?.id ?? '',
    revisionNumber: save?.number ?? 0,
    revisionLocal: branch.latest ?? '',
    revisionLocalNumber: numberOf(branch.latest),
    revisionRemote: remote ?? NO_SAVE,
    revisionRemoteNumber: numberOf(remote),
    branchName: branch.name,
    branch: branch.id,
    isLocalAhead: isAhead ? 1 : 0,
    remoteAvailable: heard.available,
    remoteAuthorized: heard.authorized,
  })
}

function lines({ out }: Run, copy: Copy, remote: string | undefined): void {
  const { branch, save } = positionOf(copy)
  out.line(`Repository ${copy.repository}`)
  out.line(`On branch ${branch.name}${save ? ` revision ${save.number} -> ${save.id}` : ''}`)
  if (remote) out.line(`Remote revision ${getSave(copy.store, remote)?.number ?? 0} -> ${remote}`)
  const merge = waitingMerge(copy)
  if (merge) out.line(`Pending merge, incoming revision ${merge.incoming}`)
  out.line('Changes staged for commit:')
  for (const { path, before, after } of stagedFiles(copy)) out.line(`${letter(before, after)} ${path}`)
  for (const link of changedLinks(copy)) out.line(`${link.letter} ${link.path}`)
  const clashes = openClashes(copy.store)
  if (clashes.length > 0) out.line('Changes in conflict:')
  // The first letter is this side's change against the base, the one in brackets the other side's.
  // Edited here and deleted there prints `M path (D)!`.
  for (const { path, base, mine, theirs } of clashes)
    out.line(`${letter(base, mine)} ${path} (${letter(base, theirs)})!`)
}

function letter(before: unknown, after: unknown): string {
  return after ? (before ? 'M' : 'A') : 'D'
}
