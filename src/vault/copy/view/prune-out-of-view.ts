import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { dropEmptyFolders, entriesOf, type SizeOnDisk, sizeOnDisk } from '../../../base/files-and-folders.ts'
import { fewAtATime, inSteps } from '../../../base/pause.ts'
import { removeWhole } from '../../../base/remove-whole.ts'
import { viewVerdict } from '../../history/view-rules-file.ts'
import { isWithin } from '../../rules/path-in-project.ts'
import type { ViewMode } from '../../rules/view-lines.ts'
import { replaceUnedited } from '../files/put-in-place.ts'
import { unsavedOutside } from './out-of-view.ts'
import { viewDrift } from './view-drift.ts'

/** Weighs what a narrower view left on disk and, with `yes`, deletes what could be had again. */
export async function pruneOutOfView(root: string, yes = false): Promise<Pruned> {
  const drift = viewDrift(root)
  const nothing = { entries: [], bytes: 0, deleted: false, failed: [], unsaved: [] }
  if (!drift.ok) return { ok: false, mode: 'whole', ...nothing, ...(drift.error && { error: drift.error }) }
  if (drift.stillOnDisk.length === 0) return { ok: true, mode: drift.mode, ...nothing, deleted: yes }
  const seen = new Map<string, string>()
  const outside = await unsavedOutside(root, seen)
  if (!outside.ok) return { ...nothing, mode: drift.mode, ...outside }
  const topOf = (path: string) => path.split('/', 1)[0] ?? ''
  const unsaved = outside.unsaved.filter(path => drift.stillOnDisk.includes(topOf(path)))
  const replaceable = new Set(outside.replaceable.map(topOf))
  // Where all that lies in a folder is in no save, nothing of it can go.
  const canGo = drift.stillOnDisk.filter(name => replaceable.has(name) || !unsaved.some(path => topOf(path) === name))
  const entries = canGo.map(name => ({ name, ...sizeOnDisk(join(root, name)) }))
  for (const path of unsaved) {
    const around = entries.find(({ name }) => name === topOf(path))
    const stays = around && sizeOnDisk(join(root, path))
    if (stays) Object.assign(around, { bytes: around.bytes - stays.bytes, files: around.files - stays.files })
  }
  const bytes = entries.reduce((sum, entry) => sum + entry.bytes, 0)
  const answer: Pruned = { ok: true, mode: drift.mode, entries, bytes, deleted: yes, failed: [], unsaved }
  if (!yes) return answer
  for (const { name, isDir } of entries) {
    // The view may have changed since it was read.
    const verdict = viewVerdict(root, name, isDir)
    if (!verdict.ok || verdict.inView) continue
    const isBelow = (path: string) => isWithin(path, name)
    const stayed = await removeFiles(root, outside.replaceable.filter(isBelow), seen)
    unsaved.push(...stayed.edited)
    if (isDir) dropEmptyTree(root, name, new Set(unsaved))
    if (stayed.failed || (!unsaved.some(isBelow) && existsSync(join(root, name)))) answer.failed.push(name)
  }
  return answer
}

type Pruned = {
  ok: boolean
  mode: ViewMode
  /** What lies in the project's own folder, weighed without what stays of it. */
  entries: ({ name: string } & SizeOnDisk)[]
  bytes: number
  /** Whether deletion was asked for. */
  deleted: boolean
  failed: string[]
  /** What no save holds; it stays, whatever is deleted around it. */
  unsaved: string[]
  error?: string
  code?: string
}

/** Deletes files, but for those that somebody has written to since they were `seen`. */
async function removeFiles(
  root: string,
  files: string[],
  seen: ReadonlyMap<string, string>,
): Promise<{ edited: string[]; failed: boolean }> {
  const edited: string[] = []
  let failed = false
  await inSteps(files, file => {
    const stamp = seen.get(file)
    if (stamp === undefined) return
    try {
      if (!replaceUnedited(root, null, join(root, file), stamp)) edited.push(file)
    } catch {
      failed = true
    }
  })
  // Links, and folders that can't be read, which programs make again.
  const others = files.filter(file => !seen.has(file))
  const areGone = await fewAtATime(others, FILES_AT_ONCE, file => isRemoved(join(root, file)))
  return { edited, failed: failed || !areGone.every(Boolean) }
}

const FILES_AT_ONCE = 16

/** Removes the folders in which nothing is left. A copy of another project may hold no more than its own empty folder. */
function dropEmptyTree(root: string, folder: string, staying: ReadonlySet<string>): void {
  if (staying.has(folder)) return
  const place = join(root, folder)
  for (const entry of entriesOf(place)) if (entry.isDirectory()) dropEmptyTree(root, `${folder}/${entry.name}`, staying)
  dropEmptyFolders(dirname(place), place)
}

async function isRemoved(path: string): Promise<boolean> {
  try {
    await removeWhole(path)
    return !existsSync(path)
  } catch {
    return false
  }
}
