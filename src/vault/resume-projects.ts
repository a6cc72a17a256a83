import { existsSync } from 'node:fs'
import { takeUpRunners } from './actions/runner.ts'
import { saveChangesWhileAway } from './copy/cycle/changes-while-away.ts'
import { restorePartialBackups } from './copy/cycle/partial-save.ts'
import { hasDot } from './engine/vault-paths.ts'
import { importRoot } from './folders/import-root.ts'
import { unsentSince } from './history/outgoing.ts'
import { needsManifest, writeManifest } from './projects/manifest.ts'
import { ensureRepoId } from './projects/project-fields.ts'
import type { ProjectRecord } from './projects/project-record.ts'
import { loadProjects } from './projects/projects-file.ts'
import { markUnpushed } from './projects/push-records.ts'
import { runtime, runtimeOf } from './turns/runtime.ts'
import { startWatcher } from './watching/folder-watch.ts'
import { armFollow } from './watching/follow-tick.ts'

let resumed = false

/** Takes up every project again, once per process: what changed meanwhile is saved, and each folder is watched. */
export async function resumeProjects(): Promise<void> {
  if (resumed) return
  resumed = true
  inBackground('[runner] the runs held here were not taken up', takeUpRunners())
  for (const record of loadProjects().projects) {
    if (!existsSync(record.path)) {
      runtime.set(record.path, { status: 'error', detail: 'folder not found' })
      continue
    }
    try {
      await resumeProject(record)
    } catch (error) {
      console.warn(`[vault] ${record.path} was not taken up: ${(error as Error).message}`)
    }
  }
}

async function resumeProject(record: ProjectRecord): Promise<void> {
  const { path, idleMs } = record
  const spec = { path, autoVersion: record.autoVersion === true, idleMs }
  const entry = runtimeOf(path)
  // Whoever makes it a project just now also has it watched.
  if (entry.status === 'importing') return
  await restorePartialBackups(path).catch(() => {})
  if (hasDot(path)) {
    inBackground(`[vault] ${path}: changes made while away`, saveChangesWhileAway(path))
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

function inBackground(what: string, work: Promise<unknown>): void {
  work.catch(error => console.warn(`${what}: ${(error as Error).message}`))
}

export function resetForTests(): void {
  resumed = false
}
