import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { lastLine } from '../../base/texts.ts'
import { pathKey } from '../../install/path-key.ts'
import { keptOrigins } from '../cloud/origins.ts'
import { resolveHostedAddress } from '../cloud/resolve-address.ts'
import { holdSwapped } from '../copy/clashes/beside/held-out-of-saves.ts'
import { commitFailDetail } from '../copy/saves/commit/commit-refusal.ts'
import { commitMaybeInParts } from '../copy/saves/commit/save-parts.ts'
import { lookingForKeys } from '../copy/saves/commit/staged-key-names.ts'
import { massDelete } from '../copy/saves/mass-delete.ts'
import { createRepository } from '../engine/create-repository.ts'
import { isDriveFull } from '../engine/free-space.ts'
import { stageAll, unstageAll } from '../engine/stage.ts'
import { stopSignal } from '../engine/stopping.ts'
import { asTransfer } from '../engine/transfers.ts'
import { tellTreeChanged } from '../engine/tree-changes.ts'
import { hasDot, repoIdAt } from '../engine/vault-paths.ts'
import { unsentSince } from '../history/outgoing.ts'
import { readPositionNow, refreshVersionCount } from '../history/position.ts'
import { DOT_IGNORE, writeNeverShare } from '../never-share/never-share-list.ts'
import { suggestIgnorePreset } from '../never-share/suggest-preset.ts'
import { recordAddress, slugFor } from '../projects/cloud-address.ts'
import type { ProjectRecord, ProjectsFile } from '../projects/project-record.ts'
import { loadProjects, projectOf, recordAt, saveProjects } from '../projects/projects-file.ts'
import { markUnpushed } from '../projects/push-records.ts'
import { ensureRepoId, forgetRepoIdMemo } from '../projects/repo-id.ts'
import { CYCLE_LOCKED, inTurn, underSaveLock } from '../turns/holding-copy.ts'
import { noteStatus, type ProjectRuntime, runtime } from '../turns/runtime.ts'
import { startWatcher, type WatchSpec } from '../watching/folder-watch.ts'
import { hasOwnFiles } from './folder-refusal.ts'
import { measuringFirstSave } from './measure-first-save.ts'

/** What a first save is called for which nobody gave any words. */
export const FIRST_VERSION = 'initial version'
/** And one of a folder that has its history already, as after a move. */
const BEFORE_ADDED = 'auto: changed before it was added'
const AGAIN_MS = 5000

/** Why a project has no save of this process's own: another one is making them. */
export const SAVED_ELSEWHERE = 'another program still saves this folder'

/** Makes a registered folder a copy with its first save, and watches it. A folder that already is a copy is taken as it is. */
export function importRoot(spec: WatchSpec): Promise<void> {
  const inOrder = async (entry: ProjectRuntime) => {
    try {
      await importSteps(spec, entry)
    } catch (error) {
      noteStatus(entry, 'error', `the import failed: ${(error as Error).message}`)
      throw error
    } finally {
      if (entry.status === 'error' && runtime.get(spec.path) === entry) void goOnLater(spec)
    }
  }
  return asTransfer('import', async () => void (await inTurn(spec.path, inOrder)))
}

/** What a full disk refused is tried again once that has room; without a copy, so is all else that was in the way. */
async function goOnLater(spec: WatchSpec): Promise<void> {
  const { path } = spec
  const isCopy = hasDot(path)
  if (isCopy) startWatcher(spec)
  if (isCopy && !(await isDriveFull(path))) return
  do await wait(AGAIN_MS, undefined, { ref: false })
  while (await isDriveFull(path))
  // Somebody may have saved it meanwhile.
  if (stopSignal().aborted || !recordAt(path) || runtime.get(path)?.status !== 'error') return
  await importRoot(spec).catch(() => {})
  // Nobody waits for this one.
  tellTreeChanged(path)
}

async function importSteps(spec: WatchSpec, entry: ProjectRuntime): Promise<void> {
  const { path: root } = spec
  const stop = (detail: string) => noteStatus(entry, 'error', detail)
  noteStatus(entry, 'importing', 'preparing')
  await giveIgnoreRules(root)

  const isNew = !hasDot(root)
  if (!isNew) {
    noteStatus(entry, 'importing', 'checking the cloud')
    const adopted = await adoptByRepositoryId(root)
    if (adopted) noteStatus(entry, 'importing', adopted)
  } else {
    const refusal = await makeCopy(root)
    if (refusal) return stop(refusal)
  }
  // Known before anything can go wrong: without it, a drive's empty folder passes for the project.
  await ensureRepoId(root)
  if (hasOwnFiles(root)) {
    noteStatus(entry, 'importing', 'saving first version')
    const refusal = await underSaveLock(root, () => saveFirstVersion(root, entry, isNew))
    if (refusal) return stop(refusal === CYCLE_LOCKED ? SAVED_ELSEWHERE : refusal)
    entry.lastVersionAt = Date.now()
  }
  await noteUnsent(root)

  // The project may have been taken off the list meanwhile.
  if (runtime.get(root) !== entry) return
  startWatcher(spec)
  noteStatus(entry, 'ready')
  await refreshVersionCount(root)
}

/** Takes over what the cloud knows of a copy's repository; answers in words what that was, if anything. */
async function adoptByRepositoryId(root: string): Promise<string | undefined> {
  const id = repoIdAt(root)
  if (!id || !unadopted(loadProjects(), root)) return undefined
  const found = await resolveHostedAddress(id)
  const file = loadProjects()
  const record = unadopted(file, root)
  if (!record) return undefined
  const now = Date.now()
  if (found.ok) {
    if (found.repository.toLowerCase() !== id || !found.slug) return undefined
    Object.assign(record, { vaultAt: now, slugFromLink: true, repoId: id })
    recordAddress(file, id, found.slug)
    return `adopted the hosted project ${found.slug}`
  }
  if (found.code !== 'deleted') return undefined
  Object.assign(record, { repoId: id, cloudDeletedAt: now })
  if (found.restoreUntil) record.cloudDeletedUntil = found.restoreUntil
  else delete record.cloudDeletedUntil
  saveProjects(file)
  return 'its cloud copy was deleted'
}

/** The project's record while it knows nothing of a cloud copy. */
function unadopted(file: ProjectsFile, root: string): ProjectRecord | undefined {
  const record = projectOf(file, root)
  return record && !record.vaultAt && !record.cloudDeletedAt && !record.remoteGoneAt ? record : undefined
}

/** A folder that was a project before may hold saves that its cloud copy lacks. */
async function noteUnsent(root: string): Promise<void> {
  const since = await unsentSince(root)
  if (since !== undefined) markUnpushed(root, since)
}

async function giveIgnoreRules(root: string): Promise<void> {
  if (existsSync(join(root, DOT_IGNORE))) return
  const { patterns } = await suggestIgnorePreset(root)
  writeNeverShare(root, `${patterns.join('\n')}\n`)
}

/** Makes the folder a copy under the address it will have in the cloud; answers why it could not. */
async function makeCopy(root: string): Promise<string | undefined> {
  forgetRepoIdMemo(root)
  const address = `${keptOrigins().vault}/${slugFor(root)}`
  const refused = await createRepository(root, address)
  // The address that was only kept for the folder is recorded for its repository now.
  if (refused === undefined) slugFor(root)
  return refused
}

async function saveFirstVersion(root: string, entry: ProjectRuntime, isNew: boolean): Promise<string | undefined> {
  const takeIn = () => lookingForKeys(root, () => stageAll(root))
  const staged = await (isNew ? measuringFirstSave(root, takeIn) : takeIn())
  entry.unsavable = staged.unsavable
  // Half a copy, as an interrupted copying or deletion leaves it: the next save asks before it deletes so much.
  if (massDelete(root, staged.deleted, staged.added)) {
    await unstageAll(root)
    return undefined
  }
  // A folder that was a project before may show another version of a clashing file than everybody has.
  await holdSwapped(root)
  const usual = (await readPositionNow(root)) ? BEFORE_ADDED : FIRST_VERSION
  const message = takeFirstVersionMessage(root) ?? usual
  const saved = await commitMaybeInParts(root, message, staged.files, (part, of) => {
    entry.detail = `saving first version, part ${part} of ${of}`
  })
  if (saved.ok) return undefined
  if (saved.noSave !== 'nothing new') return commitFailDetail(root, saved)
  return staged.ok ? undefined : `could not save: ${lastLine(staged.out, 200)}`
}

/** What people said of the first saves that are yet to be made, by folder. */
const firstMessages = new Map<string, string>()

/** Remembers the message that the first save of a folder's import will carry; an empty one forgets it. */
export function setFirstVersionMessage(root: string, message: string): void {
  const words = message.trim()
  if (words === '') firstMessages.delete(pathKey(root))
  else firstMessages.set(pathKey(root), words)
}

/** The message for a folder's first save, if one was set; it serves once. */
function takeFirstVersionMessage(root: string): string | undefined {
  const message = firstMessages.get(pathKey(root))
  firstMessages.delete(pathKey(root))
  return message
}
