import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { foldersAbove } from '../../base/files-and-folders.ts'
import { oneAtATime } from '../../base/one-at-a-time.ts'
import { refused } from '../../base/refused.ts'
import { firstFew } from '../../base/texts.ts'
import { carrySwappedEdits } from '../copy/clashes/beside/shown-version.ts'
import { readSwaps } from '../copy/clashes/beside/swaps-record.ts'
import { savedHashes } from '../copy/files/file-hashes.ts'
import { unsavedOutside } from '../copy/view/out-of-view.ts'
import { copyStatus } from '../engine/copy-status.ts'
import { type Unsavable, unsavableWhy } from '../engine/output/unsavable.ts'
import { DOT, repoIdAt } from '../engine/vault-paths.ts'
import { copyInside } from '../folders/folder-refusal.ts'
import { removeProject } from '../folders/remove-project.ts'
import { changedSince, deleteUnchanged, fromNowOn } from '../folders/whole-folders.ts'
import { readPositionNow } from '../history/position.ts'
import { projectStatusQuiet } from '../history/project-status.ts'
import { commonAncestor } from '../history/saves-apart.ts'
import { lookForUnsent } from '../history/unsent-branches.ts'
import { madeAgainTest, neverSharedTest } from '../never-share/is-never-shared.ts'
import { walkFiles } from '../never-share/local-walk.ts'
import { slugFor } from '../projects/cloud-address.ts'
import { linksListed } from '../projects/project-links.ts'
import { type ProjectRecord, projectOf, projectsNow } from '../projects/projects-file.ts'
import { holdingStill, SAVING_NOW } from '../turns/holding-copy.ts'

const SLOT_MS = 15_000
const SECOND_TRY_MS = 1500

/** `kept` are files that somebody wrote to while the copy was deleted. */
type Offloaded = { ok: true; cloudName?: string; kept?: string[] } | { ok: false; error: string; code?: string }

/** Deletes this machine's copy of a cloud project, unless that would lose work; `force` deletes it all the same. */
export const uninstallLocal = oneAtATime('free up of this copy', uninstallLocalOnce)

async function uninstallLocalOnce(given: string, force = false): Promise<Offloaded> {
  const record = projectOf(projectsNow(), given)
  if (!record) return refused('project not found')
  const root = record.path
  const other = copyInside(root)
  if (other) return refused(`${other} is a copy of a project of its own and would go too: move it elsewhere first`)
  // What is saved while the copy is looked through would be in none of the answers.
  const deleting = () => deleteCopy(projectOf(projectsNow(), root) ?? record, force)
  const deleted = await holdingStill(root, deleting, SLOT_MS)
  return deleted ?? refused(SAVING_NOW)
}

async function deleteCopy(record: ProjectRecord, force: boolean): Promise<Offloaded> {
  const root = record.path
  const cloudName = record.vaultAt && repoIdAt(root) ? slugFor(root) : undefined
  // What is written from now on, no look at the copy has seen.
  const since = force ? Number.POSITIVE_INFINITY : await fromNowOn()
  const loss = force ? null : await copyLoss(record)
  if (loss) return refused(loss)
  const changed = force ? [] : await changedSince(root, since)
  if (changed.length > 0)
    return refused(
      `changed while the copy was looked through: ${firstFew(changed)}. Nothing was deleted: try again in a moment`,
    )
  const removed = await removeProject(root)
  if (!removed.ok) return removed
  let kept: string[]
  try {
    kept = await deleteUnchanged(root, since).catch(async () => {
      await wait(SECOND_TRY_MS)
      return deleteUnchanged(root, since)
    })
  } catch (error) {
    const why = (error as Error).message.slice(0, 120)
    return refused(`the project record is removed but the folder would not delete: ${why}`)
  }
  return { ok: true, ...(cloudName !== undefined && { cloudName }), ...(kept.length > 0 && { kept }) }
}

const NOT_SENT =
  "this copy's newest save is not on the vault yet and would be lost. Push first, or force to discard it."
const NOT_CONFIRMED =
  "could not confirm that the vault holds this copy's newest save (no answer from it): sync, then offload. Or force to discard it."

const deletedBranchWords = (name: string) =>
  `somebody deleted the branch ${name} for everybody, and its saves are only in this copy: switch to it and push it again, or force to discard them.`

/** Where files of the person's lie that had to make room for others. */
const SET_ASIDE = ['velloran-set-aside', 'velloran-subproject-aside']

/** What exists nowhere but in this copy, in words for the person; null when it can go. */
export async function copyLoss(record: ProjectRecord): Promise<string | null> {
  const { path: root, unpushedAt, pendingVerdict } = record
  if (!record.vaultAt) {
    return 'this project is on this machine only: offloading would delete the ONLY copy. Push it first (`quarn push`), or force if you truly want it gone.'
  }
  const owed = Boolean(unpushedAt || pendingVerdict)
  const local = owed ? null : ((await readPositionNow(root).catch(() => null))?.revision ?? null)
  const remote = local ? await remoteRevision(root).catch(() => null) : null
  const localOnRemote = local !== null && remote !== null && (await grewFrom(root, remote, local))
  return (
    offloadRefusal({ unpushedAt, pendingVerdict, local, remote, localOnRemote }) ??
    (await unsentBranchWords(root)) ??
    (await unsavedWords(root)) ??
    (await outOfViewWords(root)) ??
    (await linkedWords(root)) ??
    setAsideWords(root) ??
    (await keptOutWords(root))
  )
}

async function grewFrom(root: string, newer: string, older: string): Promise<boolean> {
  if (isSameSave(newer, older)) return true
  const common = await commonAncestor(root, newer, older).catch(() => null)
  return common !== null && isSameSave(common, older)
}

/** The branch that the copy stands on is one of many: each may hold saves that no branch of the vault has. */
async function unsentBranchWords(root: string): Promise<string | null> {
  const unsent = await lookForUnsent(root)
  if (!unsent) return NOT_CONFIRMED
  const deleted = unsent.find(branch => branch.deleted)
  if (deleted) return deletedBranchWords(deleted.name)
  return unsent.length > 0 ? NOT_SENT : null
}

/** Another version shown at its path is saved at its own place, where its edits go first. */
function savedElsewhere(root: string): (path: string) => boolean {
  const { failed } = carrySwappedEdits(root)
  const shown = readSwaps(root).paths
  return path => shown[path]?.at !== undefined && !failed.has(path)
}

async function unsavedWords(root: string): Promise<string | null> {
  const isElsewhere = savedElsewhere(root)
  const status = await projectStatusQuiet(root)
  if (!status.ok || status.partial) {
    return notLookedThrough(status.ok ? 'a part of its saves could not be read' : status.error)
  }
  const { length } = status.files.filter(({ rel }) => !isElsewhere(rel))
  if (length === 0) return unsavableLossWords(status.unsavable)
  const changed = length === 1 ? '1 file has' : `${length} files have`
  return `${changed} changed since the last save and would be lost. Save and push first, or force to discard.`
}

function unsavableLossWords(unsavable: Unsavable[]): string | null {
  if (unsavable.length === 0) return null
  const named = unsavable.map(one => `${one.path} (${unsavableWhy(one)})`)
  return `${firstFew(named)} would be lost: no save can hold it. Take out what you need, or force to discard.`
}

async function outOfViewWords(root: string): Promise<string | null> {
  const outside = await unsavedOutside(root)
  if (!outside.ok) return notLookedThrough(outside.error)
  const isElsewhere = savedElsewhere(root)
  const unsaved = outside.unsaved.filter(path => !isElsewhere(path))
  if (unsaved.length === 0) return null
  return `this copy's view leaves out ${firstFew(unsaved)}, which no save holds and which would be lost. Widen the view and save, or force to discard.`
}

/** The engine takes nothing that is changed below a link for a change of this project. */
async function linkedWords(root: string): Promise<string | null> {
  const listed = await linksListed(root)
  if (!listed.ok) return notLookedThrough(`its subprojects could not be listed: ${listed.error}`)
  const filled = listed.links.map(({ path }) => path).filter(path => walkFiles(root, path, () => false).length > 0)
  if (filled.length === 0) return null
  return `what other projects fill here (${firstFew(filled)}) may hold changes of yours, and no save would have them. Look through it, then force to discard.`
}

function setAsideWords(root: string): string | null {
  const holds = (path: string) => existsSync(path) && walkFiles(path, '', () => false).length > 0
  const aside = SET_ASIDE.map(name => join(root, DOT, name)).find(holds)
  return aside
    ? `files of yours were set aside in ${aside} and would be lost. Take out what you need, or force to discard.`
    : null
}

async function keptOutWords(root: string): Promise<string | null> {
  const files = await keptOutFiles(root)
  if (!files) return notLookedThrough('which of its never-shared files a save holds could not be read')
  if (files.length === 0) return null
  return `${firstFew(files)} would be lost: never shared, and so in no save. Take out what you need, or force to discard.`
}

/**
 * What the never-share list keeps out of every save, so that it exists nowhere but in this copy: secrets, the folders
 * of other version control, and what the person listed themself. A folder that is kept out is named whole. What
 * programs make again, such as build output, is left out. Nothing when the save could not be read.
 */
async function keptOutFiles(root: string): Promise<string[] | undefined> {
  const isNeverShared = neverSharedTest(root)
  const unsavable: string[] = []
  const files = walkFiles(root, '', madeAgainTest(root), path => unsavable.push(path))
  const keptOut = [...files, ...unsavable].filter(path => isNeverShared(path, false))
  if (keptOut.length === 0) return []
  // A file that was saved before its rule came stays in every save.
  const saved = await savedHashes(root, undefined, keptOut)
  if (!saved) return undefined
  const lost = keptOut.filter(path => !saved.has(path))
  return [...new Set(lost.map(path => foldersAbove(path).find(folder => isNeverShared(folder, true)) ?? path))].sort()
}

function notLookedThrough(why: string): string {
  return `could not confirm that everything in this copy is saved (${why}): try again, or force to discard what is not.`
}

/** Save ids can be shortened. */
function isSameSave(one: string, other: string): boolean {
  const [a, b] = [one.toLowerCase(), other.toLowerCase()]
  return a.startsWith(b) || b.startsWith(a)
}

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

/** What would be lost if this machine's copy went now; null when the vault holds it all. */
export function offloadRefusal({
  unpushedAt,
  pendingVerdict,
  local,
  remote,
  localOnRemote,
}: OffloadState): string | null {
  if (unpushedAt) {
    return 'saved versions here have not been sent up yet and would be lost. Push first, or force to discard them.'
  }
  if (pendingVerdict) {
    return 'the vault accepted your last save and is still merging it: wait a moment (or push with --wait), then offload. Or force to discard it.'
  }
  if (!local || !remote) return NOT_CONFIRMED
  return isSameSave(local, remote) || localOnRemote ? null : NOT_SENT
}

/** The vault's save of the copy's branch as the engine's online status reports it. */
async function remoteRevision(root: string): Promise<string | null> {
  return (await copyStatus(root, { offline: false })).vault ?? null
}
