import { createHash } from 'node:crypto'
import { existsSync, readdirSync, renameSync } from 'node:fs'
import { mkdir, rm, rmdir } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { isFolder } from '../../base/files-and-folders.ts'
import { flushToDisk } from '../../base/flush-to-disk.ts'
import { refused } from '../../base/refused.ts'
import { removeWhole } from '../../base/remove-whole.ts'
import { moveFolder } from '../../base/replace-file.ts'
import { movedAlong, realPlace } from '../../install/path-key.ts'
import { movePartials } from '../downloads/partial-downloads.ts'
import { DOT, hasDot, repoIdAt } from '../engine/vault-paths.ts'
import type { ProjectRecord, ProjectsFile } from '../projects/project-record.ts'
import { loadProjects, type ProjectsSaved, projectsNow, saveProjects } from '../projects/projects-file.ts'
import { movePins } from '../tags/save-pins.ts'
import { dropMovedLocks, holdingStill, SAVING_NOW } from '../turns/holding-copy.ts'
import { runtime } from '../turns/runtime.ts'
import { startWatcher, stopWatcher } from '../watching/folder-watch.ts'
import { isInside } from './folder-refusal.ts'
import { renewProjectCaches } from './forget-caches.ts'
import { copyForGood, deleteCopied } from './whole-folders.ts'

const OS_CLUTTER = new Set(['desktop.ini', 'thumbs.db', '.ds_store'])

const SLOT_WAIT_MS = 15_000
const BLOCKERS_SHOWN = 6

type Refused = { ok: false; error: string; blockers?: string[] }
/** `leftover` is the old folder when it could not be deleted. */
type Relocated = { ok: true; path: string; leftover?: string } | Refused

/** Moves a project's folder to another place on disk. */
export async function relocateProject(path: string, target: string): Promise<Relocated> {
  const file = loadProjects()
  const record = file.projects.find(known => folded(known.path) === folded(path))
  if (!record) return refused('that project is not in the vault')
  const to = realPlace(target)
  const refusal = placeRefusal(file, record, to) ?? targetRefusal(to)
  if (refusal) return refusal
  // A registry that cannot be written would go on naming the old place.
  const writable = saveProjects(file)
  if (!writable.ok) return writable
  const moving = async () => {
    stopWatcher(record.path)
    renewProjectCaches(record.path)
    return moveProject(record.path, to)
  }
  const moved = await holdingStill(record.path, moving, SLOT_WAIT_MS).catch(notCopied)
  if (!moved) return refused(SAVING_NOW)
  runtime.delete(record.path)
  resume(record, moved.ok ? to : record.path)
  return moved
}

function placeRefusal(file: ProjectsFile, record: ProjectRecord, to: string): Refused | undefined {
  const from = folded(record.path)
  const place = folded(to)
  if (!existsSync(record.path))
    return refused("the project's folder is not where it used to be, so there is nothing to move")
  if (place === from) return refused('it is already there')
  if (isInside(place, from))
    return refused('that folder is inside the project, so it cannot also be where the project goes')
  for (const other of file.projects) {
    if (other === record) continue
    const taken = folded(other.path)
    if (place === taken) return refused(`"${other.name}" is already there`)
    if (isInside(place, taken) || isInside(taken, place))
      return refused(`that overlaps "${other.name}", which is already a project`)
  }
  return undefined
}

function targetRefusal(to: string): Refused | undefined {
  if (!existsSync(to)) return isFolder(dirname(to)) ? undefined : refused('the folder that would hold it is not there')
  if (!isFolder(to)) return refused('that is a file, not a folder')
  try {
    const blockers = readdirSync(to).filter(name => !isOsClutter(name))
    return blockers.length > 0 ? occupied(blockers) : undefined
  } catch {
    return refused('that folder cannot be read')
  }
}

function occupied(blockers: string[]): Refused {
  return {
    ok: false,
    error:
      'that folder already has things in it, and moving a project onto them would write over work that is in no version anywhere. Pick an empty folder, or move those files out first.',
    blockers: blockers.slice(0, BLOCKERS_SHOWN),
  }
}

async function moveProject(path: string, to: string): Promise<Relocated> {
  const from = resolve(path)
  const existed = existsSync(to)
  const refusal = existed ? await clearTarget(to) : undefined
  if (refusal) return refusal
  const leaveTarget = async (why: Refused) => {
    if (existed) await mkdir(to).catch(() => {})
    return why
  }
  const renamed = isRenamed(from, to)
  const copied = renamed ? undefined : await copyTo(from, to)
  if (copied?.ok === false) return leaveTarget(copied)
  // At once, and before the old folder goes: whoever stops the process here must not lose the project.
  const saved = movedInRegistry(path, to)
  if (!saved.ok) {
    const undone = renamed ? isRenamed(to, from) : await succeeds(removeWhole(to))
    return undone ? leaveTarget(saved) : refused(`${saved.error}. The project's folder is at ${to} now`)
  }
  const gone = !copied || (await succeeds(deleteCopied(from, to, copied.since)))
  dropMovedLocks(join(to, DOT))
  return { ok: true, path: to, ...(!gone && { leftover: from }) }
}

/** Lists a project, and those inside it, at the place where its folder is now, with all that is kept here by its place. */
export function movedInRegistry(from: string, to: string): ProjectsSaved {
  const file = loadProjects()
  for (const record of file.projects) record.path = movedAlong(record.path, from, to)
  if (file.lastOpen) file.lastOpen = { path: movedAlong(file.lastOpen.path, from, to) }
  const saved = saveProjects(file)
  if (saved.ok) {
    movePins(from, to)
    movePartials(from, to)
  }
  return saved
}

function isRenamed(from: string, to: string): boolean {
  try {
    renameSync(from, to)
    return true
  } catch {
    return false
  }
}

function succeeds(work: Promise<void>): Promise<boolean> {
  return work.then(
    () => true,
    () => false,
  )
}

/**
 * Copies the project where its folder cannot be renamed to, as on another drive; answers why it could not, or what
 * `copyForGood` does. It has its name there once it is whole. What lies there of a copy that was cut short, as by a power cut, goes with the next try.
 */
async function copyTo(from: string, to: string): Promise<{ ok: true; since: number } | Refused> {
  const name = createHash('sha256').update(from).digest('hex').slice(0, 16)
  const coming = join(dirname(to), `.velloran-moving-${name}`)
  try {
    await removeWhole(coming)
    const since = await copyForGood(from, coming)
    // Fails when somebody has put something there meanwhile.
    moveFolder(coming, to)
    await flushToDisk([dirname(to), join(to, DOT, 'id')])
    return { ok: true, since }
  } catch (error) {
    await removeWhole(coming).catch(() => {})
    return targetRefusal(to) ?? notCopied(error)
  }
}

function notCopied(error: unknown): Refused {
  return refused(`could not copy the project across: ${(error as Error).message || 'unknown error'}`)
}

/** Takes away an empty target. What was put into it since it was looked at stays, and keeps the project out. */
async function clearTarget(to: string): Promise<Refused | undefined> {
  try {
    for (const name of readdirSync(to).filter(isOsClutter)) await rm(join(to, name), { force: true })
    await rmdir(to)
    return undefined
  } catch {
    return targetRefusal(to) ?? refused('that folder cannot be read')
  }
}

function resume(record: ProjectRecord, path: string): void {
  runtime.set(path, { status: 'ready' })
  startWatcher({ path, autoVersion: record.autoVersion === true, idleMs: record.idleMs })
}

/** Paths that differ in letter case alone count as one place on every platform. */
function folded(path: string): string {
  return resolve(path).toLowerCase()
}

/** Whether an entry is one that systems leave in folders, which then still count as empty. */
function isOsClutter(name: string): boolean {
  return OS_CLUTTER.has(name.toLowerCase())
}

/**
 * The listed project of this name whose folder somebody moved here by other means. Of several copies that are gone
 * nothing tells which one this is.
 */
export function movedHere(path: string, name: string): Readonly<ProjectRecord> | undefined {
  const id = hasDot(path) ? repoIdAt(path) : null
  if (!id) return undefined
  // Another folder may lie in its old place.
  const gone = projectsNow().projects.filter(record => record.repoId === id && !hasDot(record.path))
  const [project] = gone
  return gone.length === 1 && [project?.name, project?.lastCloudName].includes(name) ? project : undefined
}
