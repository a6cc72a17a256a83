import { existsSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import { atMost, pause } from '../base/pause.ts'
import { dropLeftTemporaries } from '../base/replace-file.ts'
import { getBaseDataDir } from '../install/base-data-folder.ts'
import { vaultHost } from '../install/vault-host.ts'
import { takeUpRunners } from './actions/runner.ts'
import { saveChangesWhileAway } from './copy/saves/automatic-saves.ts'
import { stopSignal } from './engine/stopping.ts'
import { tellLiveChanged } from './engine/tree-changes.ts'
import { hasDot, vaultDir } from './engine/vault-paths.ts'
import { importRoot } from './folders/first-save.ts'
import { forgetProjectCaches } from './folders/forget-caches.ts'
import { whyAway } from './folders/projects-state.ts'
import { writeManifest } from './folders/rename-project.ts'
import { unsentSince } from './history/outgoing.ts'
import { needsManifest } from './projects/manifest.ts'
import type { ProjectRecord, ProjectsFile } from './projects/project-record.ts'
import { loadProjects, projectsNow, recordAt } from './projects/projects-file.ts'
import { markUnpushed } from './projects/push-records.ts'
import { ensureRepoId } from './projects/repo-id.ts'
import { takeUpLeft } from './turns/left-behind.ts'
import { renewRuntime, runtime, runtimeOf } from './turns/runtime.ts'
import { startWatcher, stopWatcher, type WatchSpec, watchAs } from './watching/folder-watch.ts'
import { armFollow } from './watching/retry-pushes.ts'

const LOOK_MS = 5000
const LIST_MS = 1000

/** Each starts engines: with all projects at once, whoever has many could not use the computer meanwhile. */
const fewLooks = atMost(4)

let resumed = false
let savesAll = false

/**
 * Takes up every project again, once per process: what changed meanwhile is saved, and each folder is watched. With
 * `all`, each project makes its saves by itself here, whatever it is set to.
 */
export async function resumeProjects({ all = false } = {}): Promise<void> {
  if (resumed) return
  resumed = true
  savesAll = all
  for (const folder of [getBaseDataDir(), vaultHost().userDataDir(), vaultDir()]) dropLeftTemporaries(folder)
  inBackground('[runner] the runs held here were not taken up', takeUpRunners())
  const listed = projectsNow()
  inBackground('[vault] the list of projects is not followed', followList(listed))
  for (const record of loadProjects().projects) {
    const { path } = record
    await pause()
    if (existsSync(path)) await takeUpLeft(path).catch(notTakenUp(path))
    const detail = whyAway(record)
    if (detail === undefined) {
      await resumeProject(record).catch(notTakenUp(path))
    } else {
      runtime.set(path, { status: 'error', detail })
      resumeOnceThere(path).catch(notTakenUp(path))
    }
  }
}

/** Other programs put projects on the list, move them, take them off it, and set when they are saved. */
async function followList(listed: Readonly<ProjectsFile>): Promise<void> {
  while (!stopSignal().aborted) {
    await wait(LIST_MS, undefined, { ref: false })
    const now = projectsNow()
    if (now === listed) continue
    const [before, after] = [listed, now].map(({ projects }) => new Map(projects.map(record => [record.path, record])))
    listed = now
    const gone = [...before!.keys()].filter(path => !after!.has(path))
    for (const path of gone) {
      stopWatcher(path)
      forgetProjectCaches(path)
    }
    const others = [...after!.values()].filter(record => !isWatchedAlike(record, before!.get(record.path)))
    for (const record of others) {
      // Whoever makes it a project in this process also has it watched.
      if (!before!.has(record.path) && runtimeOf(record.path).status === 'importing') continue
      watchAs(watchOf(record))
    }
    if (gone.length + others.length > 0) tellLiveChanged('')
    for (const [path, record] of after!) if (!isSharedAlike(record, before!.get(path))) tellLiveChanged(path)
  }
}

const SHARED = ['name', 'vaultAt', 'cloudDeletedAt', 'remoteGoneAt', 'autoPush'] as const

/** Whether a project stands to the cloud as it did. One that is new here is told of with the list. */
function isSharedAlike(record: ProjectRecord, before = record): boolean {
  return SHARED.every(field => record[field] === before[field])
}

function isWatchedAlike(record: ProjectRecord, before: ProjectRecord | undefined): boolean {
  return before !== undefined && before.autoVersion === record.autoVersion && before.idleMs === record.idleMs
}

function watchOf({ path, autoVersion, idleMs }: ProjectRecord): WatchSpec {
  return { path, autoVersion: savesAll || autoVersion === true, idleMs }
}

/** The project's drive may be connected later. */
async function resumeOnceThere(path: string): Promise<void> {
  for (;;) {
    await wait(LOOK_MS, undefined, { ref: false })
    const record = recordAt(path)
    if (!record || stopSignal().aborted) return
    if (whyAway(record)) continue
    if (runtimeOf(path).status === 'error') renewRuntime(path)
    return resumeProject(record)
  }
}

async function resumeProject(record: Readonly<ProjectRecord>): Promise<void> {
  const { path } = record
  const spec = watchOf(record)
  const entry = runtimeOf(path)
  // Whoever makes it a project just now also has it watched.
  if (entry.status === 'importing') return
  if (hasDot(path)) {
    inBackground(
      `[vault] ${path}: changes made while away`,
      fewLooks(() => saveChangesWhileAway(path)),
    )
    startWatcher(spec)
    if (record.autoPush && record.vaultAt)
      inBackground(`[vault] ${path}: saves that wait to be pushed`, sendWhatWaits(path))
  } else {
    inBackground(`[vault] ${path}: the import failed`, importRoot(spec))
  }
  if (needsManifest(path)) writeManifest(record)
  if (!record.repoId) inBackground(`[vault] ${path}: its repository id`, ensureRepoId(path))
}

async function sendWhatWaits(path: string): Promise<void> {
  const since = await unsentSince(path)
  if (since === undefined) return
  markUnpushed(path, since)
  runtimeOf(path).pushPending = true
  armFollow(path)
}

function notTakenUp(path: string): (error: Error) => void {
  return ({ message }) => console.warn(`[vault] ${path} was not taken up: ${message}`)
}

function inBackground(what: string, work: Promise<unknown>): void {
  work.catch(error => console.warn(`${what}: ${(error as Error).message}`))
}

export function resetForTests(): void {
  resumed = false
  savesAll = false
}
