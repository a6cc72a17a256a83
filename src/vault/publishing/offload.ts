/*
 * Frees the disk space of a project's copy by deleting its folder, after checking that the vault
 * has everything in it. The checks run from the record's own marks, through the current save and
 * the other branches, to unsaved files, and the first that finds a loss gives the words of the
 * refusal. Whatever cannot be confirmed counts as a loss. Only then does the record go, and the
 * folder after it.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { oneAtATime } from '../../base/one-at-a-time.ts'
import { commonAncestor } from '../copy/record/common-ancestor.ts'
import { remoteRevision } from '../copy/transfer/remote-revision.ts'
import { repoIdAt } from '../engine/repo-id-at.ts'
import { removeProject } from '../folders/remove-project.ts'
import { branchGraph, readBranchListVault } from '../history/branch-list.ts'
import { readPositionNow } from '../history/position.ts'
import { projectStatusQuiet } from '../history/project-status.ts'
import { slugFor } from '../projects/cloud-address.ts'
import { type ProjectRecord, projectOf, projectsNow } from '../projects/projects-file.ts'
import { deleteFolder } from './delete-folder.ts'

const SECOND_TRY_MS = 1500

/** Where a copy's newest save stands beside the vault's. */
export type OffloadState = {
  unpushedAt?: number | undefined
  pendingVerdict?: unknown
  /** The copy's current save, or null. */
  local: string | null
  /** The vault's newest save of the copy's branch, or null. */
  remote: string | null
  /** The copy's save is one that the vault's newest grew from. */
  localOnRemote: boolean
}

const NOT_SENT =
  "this copy's newest save is not on the vault yet and would be lost. Push first, or force to discard it."

/** What would be lost if this machine's copy went now; null when the vault holds it all. */
export function offloadRefusal({
  unpushedAt,
  pendingVerdict,
  local,
  remote,
  localOnRemote,
}: OffloadState): string | null {
  // This and the next check must stay ahead of the one for missing ids: wouldLose leaves both ids
  // null when either mark is set, and the answer would wrongly blame the vault.
  if (unpushedAt) {
    return 'saved versions here have not been sent up yet and would be lost. Push first, or force to discard them.'
  }
  if (pendingVerdict) {
    return 'the vault accepted your last save and is still merging it: wait a moment (or push with --wait), then offload. Or force to discard it.'
  }
  // Null also stands for a read that failed, so an unreachable vault refuses the offload.
  if (!local || !remote) {
    return "could not confirm that the vault holds this copy's newest save (no answer from it): sync, then offload. Or force to discard it."
  }
  return isSameSave(local, remote) || localOnRemote ? null : NOT_SENT
}

export type Offloaded = { ok: true; cloudName?: string } | { ok: false; error: string; code?: string }

/** Deletes this machine's copy of a cloud project, unless that would lose work; `force` deletes it all the same. */
export const uninstallLocal = oneAtATime('free up of this copy', uninstallLocalOnce)

async function uninstallLocalOnce(given: string, force = false): Promise<Offloaded> {
  const record = projectOf(projectsNow(), given)
  if (!record) return { ok: false, error: 'project not found' }
  const folder = record.path
  // Worked out while the record and the folder are still there, as both are gone by the time it is
  // returned.
  const cloudName = record.vaultAt && repoIdAt(folder) ? slugFor(folder) : undefined
  // With `force` none of the checks run, so neither the vault nor the file status is asked.
  const loss = force ? null : await wouldLose(record)
  if (loss) return { ok: false, error: loss }
  // The record goes first, so a folder that will not delete is left without one; the error below
  // says so.
  await removeProject(folder)
  try {
    // One more try after a second and a half; if that fails too, its error reaches the outer
    // catch.
    await deleteFolder(folder).catch(async () => {
      await wait(SECOND_TRY_MS)
      await deleteFolder(folder)
    })
  } catch (error) {
    const why = (error as Error).message.slice(0, 120)
    return { ok: false, error: `the project record is removed but the folder would not delete: ${why}` }
  }
  return { ok: true, ...(cloudName === undefined ? {} : { cloudName }) }
}

async function wouldLose(record: ProjectRecord): Promise<string | null> {
  const { path: folder, unpushedAt, pendingVerdict } = record
  if (!record.vaultAt) {
    return 'this project is on this machine only: offloading would delete the ONLY copy. Push it first (`quarn push`), or force if you truly want it gone.'
  }
  const owed = Boolean(unpushedAt || pendingVerdict)
  // A mark on the record already settles the refusal, so the slower reads are skipped.
  const local = owed ? null : ((await readPositionNow(folder).catch(() => null))?.revision ?? null)
  const remote = local ? await remoteRevision(folder).catch(() => null) : null
  const localOnRemote = local !== null && remote !== null && (await grewFrom(folder, remote, local))
  const notSent = offloadRefusal({ unpushedAt, pendingVerdict, local, remote, localOnRemote })
  if (notSent) return notSent
  // The file status is asked last, once all saves are known to be on the vault.
  return (await hasUnsentBranch(folder)) ? NOT_SENT : unsavedWords(folder)
}

/**
 * A save is an ancestor of another when their common ancestor is that save itself. With a1, then
 * b2, then c3, the ancestor of c3 and a1 is a1: true. If d4 also grew from a1, that of c3 and d4
 * is a1, not d4: false. A failed lookup gives false, which leads to a refusal.
 */
async function grewFrom(folder: string, newer: string, older: string): Promise<boolean> {
  if (isSameSave(newer, older)) return true
  const common = await commonAncestor(folder, newer, older).catch(() => null)
  return common !== null && isSameSave(common, older)
}

/** Whether a branch of this copy holds saves that the vault lacks; the branch that the copy stands on is one of many. */
async function hasUnsentBranch(folder: string): Promise<boolean> {
  // A failed refresh is let pass; the graph is then judged as it stands.
  await readBranchListVault(folder).catch(() => null)
  for (const { latest, parentSig, remoteLatest } of (await branchGraph(folder)).values()) {
    // A branch with no save, or whose newest is still its parentSig, has nothing of its own to
    // lose.
    if (!latest || latest === parentSig) continue
    if (!remoteLatest || !(await grewFrom(folder, remoteLatest, latest))) return true
  }
  return false
}

async function unsavedWords(folder: string): Promise<string | null> {
  const status = await projectStatusQuiet(folder)
  // A partial status may miss changes, so it refuses just as a failed one does.
  if (!status.ok || status.partial) {
    const why = status.ok ? 'a part of its saves could not be read' : status.error
    return `could not confirm that everything in this copy is saved (${why}): try again, or force to discard what is not.`
  }
  const { length } = status.files
  if (length === 0) return null
  const changed = length === 1 ? '1 file has' : `${length} files have`
  return `${changed} changed since the last save and would be lost. Save and push first, or force to discard.`
}

/** Save ids can be shortened. */
function isSameSave(one: string, other: string): boolean {
  // Either id may be the short one: "3fa9" and "3FA9c1" match. An empty id would match every
  // other, so offloadRefusal and hasUnsentBranch sort out empty ones before they compare.
  const [a, b] = [one.toLowerCase(), other.toLowerCase()]
  return a.startsWith(b) || b.startsWith(a)
}
