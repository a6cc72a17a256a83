/*
 * Answers which branches a copy has and which one it stands on, and makes new ones. A list that
 * was read passes through `settleBranches`, which turns it into the answer, fills the memos and
 * writes the project record. That record feeds back through `withKnownRemote`, so names once noted
 * as remote stay in lists read without the vault. The memos are filled only while `positionEpoch`
 * still matches the epoch of the read, and `createBranch` drops the copy's list so that the next
 * call reads anew.
 */
import { resolve } from 'node:path'
import { desktopPlatform } from '../../install/desktop-platform.ts'
import { branchMemo, currentMemo, memoFresh, positionEpoch } from '../engine/copy-memos.ts'
import { copyStatus } from '../engine/copy-status.ts'
import type { BranchAnswer } from '../engine/history-records.ts'
import { kelm } from '../engine/kelm.ts'
import { hasFailed } from '../engine/kelm-result.ts'
import { scrubKelm } from '../engine/output/error-words.ts'
import { besideRows } from '../engine/output/output-lines.ts'
import { tellTreeChanged } from '../engine/tree-changes.ts'
import { hasDot, NO_REPOSITORY } from '../engine/vault-paths.ts'
import {
  changeProject,
  isPublished,
  loadProjects,
  projectOf,
  projectsNow,
  saveProjects,
} from '../projects/projects-file.ts'
import { branchNameRefusal } from '../rules/branch-name.ts'
import { isServiceProcess } from '../service-calls/service-process.ts'
import { hereElseOnVault } from './here-else-on-vault.ts'
import { readPosition } from './position.ts'
import { type BranchList, readBranchList, readBranchListVault } from './read-branches.ts'
import { unsentIn } from './unsent-branches.ts'

/** A copy's branches. With `vault` the vault's own list is read before the answer. */
export async function branchesOf(root: string, vault = false): Promise<BranchAnswer> {
  if (!hasDot(root)) return { ok: false, branches: [], error: NO_REPOSITORY }
  // A fresh memo answers first, even when `vault` is set.
  const kept = branchMemo.get(resolve(root))
  if (kept && memoFresh(root, kept.at)) return kept.answer
  if (!isPublished(root)) return settleBranches(root, await readBranchList(root, true))
  if (vault) {
    // A failed read becomes null and an empty list gives `ok: false`; both fall through to the
    // read without the vault below.
    const merged = await readBranchListVault(root).catch(() => null)
    if (merged) await unsentIn(root, merged)
    const answer = merged && settleBranches(root, withKnownRemote(root, merged))
    if (answer?.ok) return answer
  }
  const answer = settleBranches(root, withKnownRemote(root, await readBranchList(root, true)))
  // Not awaited, so the caller has its answer at once. With `vault` set the vault was asked just
  // now, and no second read is started.
  if (!vault && desktopPlatform() && !isServiceProcess()) void refreshBranchesOnline(root)
  return answer
}

const branchesOnlineInFlight = new Set<string>()

/** Reads the vault's branches behind an answer already given, and has the page read again when they differ. */
async function refreshBranchesOnline(folder: string): Promise<void> {
  const root = resolve(folder)
  // No await stands between this check and the `add`, so two calls for one copy cannot both pass.
  if (branchesOnlineInFlight.has(root)) return
  branchesOnlineInFlight.add(root)
  const shown = () =>
    JSON.stringify([branchMemo.get(root)?.answer.branches, projectOf(projectsNow(), root)?.unsentBranches])
  // Taken as text before the reads, because `settleBranches` replaces the memo entry that it is
  // compared with.
  const before = shown()
  try {
    const listed = await readBranchListVault(root)
    await unsentIn(root, listed)
    const answer = settleBranches(root, withKnownRemote(root, listed))
    if (answer.ok && shown() !== before) tellTreeChanged(root)
  } catch {
    // The list shown stays.
  } finally {
    branchesOnlineInFlight.delete(root)
  }
}

/** The branch list of a copy cloned a moment ago, or null when it cannot be read. */
export async function fetchAllBranches(root: string, repoId: string): Promise<BranchList | null> {
  try {
    // The `await` matters: without it a rejection would pass by this `catch`.
    return await readBranchListVault(root, repoId, true)
  } catch {
    return null
  }
}

/** Keeps a branch list for the copy, in memory and in its project record. */
export async function keepBranches(root: string, list: BranchList | null): Promise<void> {
  if (list) settleBranches(root, list)
}

/** Makes a list the copy's answer and keeps it. */
function settleBranches(root: string, list: BranchList): BranchAnswer {
  // An empty list counts as a failure and returns before anything is kept, so the earlier memo and
  // record stay.
  if (list.out.length === 0)
    return { ok: false, branches: [], error: besideRows(list.raw).slice(0, 200) || 'no branches' }
  const answer: BranchAnswer = { ok: true, branches: list.out }
  // A list from before a move is still answered and recorded, only not remembered in memory.
  if (positionEpoch(root) === list.epoch) {
    const path = resolve(root)
    const at = Date.now()
    branchMemo.set(path, { at, answer })
    const current = list.out.find(entry => entry.current)?.name
    if (current !== undefined) currentMemo.set(path, { at, branch: current })
  }
  recordBranches(root, list)
  return answer
}

/** A list that the vault had no part in, with the branches that the project record remembers from there. */
function withKnownRemote(root: string, list: BranchList): BranchList {
  if (list.fromVault) return list
  const listed = new Set(list.out.map(entry => entry.name))
  const known = projectOf(projectsNow(), root)?.branchList?.remote ?? []
  const missing = known.filter(name => !listed.has(name))
  // An empty list stays empty, so that `settleBranches` reports the failure instead of passing
  // remembered names off as a read.
  if (list.out.length === 0 || missing.length === 0) return list
  // With `main` and `dev` listed and `dev` and `fix` remembered, only `fix` is added.
  return { ...list, out: [...list.out, ...missing.map(name => ({ name, current: false, remote: true as const }))] }
}

function recordBranches(root: string, { out }: BranchList): void {
  const names = out.map(entry => entry.name)
  // Where no entry is current the first name stands in; only an empty list leaves this undefined.
  const current = out.find(entry => entry.current)?.name ?? names[0]
  const remote = out.filter(entry => entry.remote).map(entry => entry.name)
  if (current === undefined) return
  try {
    const file = loadProjects()
    const record = projectOf(file, root)
    if (!record) return
    const kept = record.branchList
    const same = (a: string[], b: string[]) => a.length === b.length && a.every((name, at) => name === b[at])
    // The same names in the same order are not written again, so `at` tells when the list last
    // changed, not when it was last read.
    if (kept && kept.current === current && same(kept.names, names) && same(kept.remote ?? [], remote)) return
    record.branchList = { names, current, at: Date.now(), ...(remote.length > 0 ? { remote } : {}) }
    saveProjects(file)
  } catch {
    // Without the record whoever asks next only waits longer.
  }
}

export async function currentBranchOf(
  folder: string,
): Promise<{ ok: true; branch: string } | { ok: false; error: string }> {
  const root = resolve(folder)
  if (!hasDot(root)) return { ok: false, error: NO_REPOSITORY }
  const kept = currentMemo.get(root)
  if (kept && memoFresh(root, kept.at)) return { ok: true, branch: kept.branch }
  // Noted before the reads below: when the copy moves during them, the branch is answered but kept
  // out of the memo.
  const epoch = positionEpoch(root)
  let branch = (await readPosition(root))?.branchName
  if (!branch) {
    // A copy without a save has no position, and still stands on a branch.
    const status = await copyStatus(root)
    branch = status.branch
    if (!branch) return { ok: false, error: status.out.trim().slice(0, 200) || 'no branch' }
  }
  if (positionEpoch(root) === epoch) currentMemo.set(root, { at: Date.now(), branch })
  recordCurrent(root, branch)
  return { ok: true, branch }
}

function recordCurrent(root: string, current: string): void {
  try {
    changeProject(root, record => {
      const list = record.branchList
      if (list?.current === current) return
      const names = list?.names ?? []
      record.branchList = { names: names.includes(current) ? names : [...names, current], current, at: Date.now() }
      // The branch the copy stands on is no longer counted as remote: with `remote` of `fix` and
      // `dev`, moving to `fix` leaves `dev`.
      const remote = list?.remote?.filter(name => name !== current) ?? []
      if (remote.length > 0) record.branchList.remote = remote
    })
  } catch {
    // Without the record whoever asks next only waits longer.
  }
}

export async function createBranch(
  root: string,
  name: string,
): Promise<{ ok: true; branch: string } | { ok: false; error: string }> {
  const branch = String(name ?? '').trim()
  if (branch === '') return { ok: false, error: 'what should the version be called?' }
  const refusal = branchNameRefusal(branch)
  if (refusal) return { ok: false, error: refusal }
  if (!hasDot(root)) return { ok: false, error: NO_REPOSITORY }
  const { ok, out } = await hereElseOnVault(root, async offline => {
    const run = await kelm(root, ['branch', 'create', branch], { offline })
    // `ok` comes after the spread so that the verdict of `hasFailed` replaces the run's own.
    return { ...run, ok: !hasFailed(run) }
  })
  if (!ok) return { ok: false, error: scrubKelm(out).slice(0, 300) || 'it could not be created' }
  branchMemo.delete(resolve(root))
  return { ok: true, branch }
}
