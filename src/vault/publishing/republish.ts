import { cpSync, existsSync, mkdirSync, renameSync, rmSync } from 'node:fs'
import { basename, join } from 'node:path'
import { dayOf } from '../cloud/cloud-words.ts'
import { keptOrigins } from '../cloud/origins.ts'
import type { PublishIntent } from '../cloud/publish-intent.ts'
import { shellWord } from '../cloud/shell-word.ts'
import { clearVaultJwt } from '../cloud/vault-tokens.ts'
import { kelm } from '../engine/kelm.ts'
import { repoIdAt } from '../engine/repo-id-at.ts'
import { DOT, vaultDir } from '../engine/vault-paths.ts'
import { rootReachable } from '../folders/root-clash.ts'
import { forgetAddress, slugFor } from '../projects/cloud-address.ts'
import { forgetProjectCaches } from '../projects/forget-project.ts'
import { loadProjects, type ProjectRecord, projectOf, projectsNow, saveProjects } from '../projects/projects-file.ts'
import { runtime, runtimeOf } from '../projects/runtime.ts'
import { stopWatcher } from '../watching/folder-watch.ts'
import { isWatched } from '../watching/watched.ts'
import { type Hosted, publishToHosted } from './publish-hosted.ts'
import { takeUpAgain } from './take-up-again.ts'

const CREATE_MS = 120_000

type Before = { previousId: string | null; archivedHistory: string | null }

export type Republished =
  ((Hosted & { ok: true }) & Before) | ({ ok: false; error: string; code?: string } & Partial<Before>)

/** Sets a project's history aside and publishes its files as a new cloud copy. */
export async function republishFresh(
  given: string,
  { fresh = false, ...intent }: PublishIntent & { fresh?: boolean } = {},
): Promise<Republished> {
  const record = projectOf(projectsNow(), given)
  if (!record) return { ok: false, error: 'project not found' }
  const folder = record.path
  if (!rootReachable(folder)) return { ok: false, error: "this project's folder is not reachable right now" }
  if (runtime.get(folder)?.busy) return { ok: false, error: 'busy, try again in a moment' }
  const restorable = fresh ? null : restorableWords(record)
  if (restorable) return { ok: false, code: 'restorable', error: restorable }
  const watched = isWatched(folder)
  stopWatcher(folder)
  try {
    return await startAnew(folder, intent)
  } finally {
    takeUpAgain(folder, watched)
  }
}

function restorableWords({ name, cloudDeletedAt, cloudDeletedUntil }: ProjectRecord): string | null {
  if (!cloudDeletedAt || cloudDeletedUntil === undefined || cloudDeletedUntil <= Date.now()) return null
  return `this project can still come back with its history: \`quarn restore ${shellWord(name)}\` (until ${dayOf(cloudDeletedUntil)}). Add --fresh to start a new history instead.`
}

async function startAnew(folder: string, intent: PublishIntent): Promise<Republished> {
  const previousId = repoIdAt(folder)
  const before = { previousId, archivedHistory: archiveHistory(folder) }
  forgetCloudCopy(folder, previousId)
  const address = `${keptOrigins().vault}/${slugFor(folder)}`
  const made = await kelm(folder, ['repository', 'create', address], { offline: true, timeoutMs: CREATE_MS })
  if (!made.ok && !/already exists/i.test(made.out)) return { ok: false, error: made.out.slice(0, 200), ...before }
  return { ...(await publishToHosted(folder, intent)), ...before }
}

/** Moves the history out of the project's folder; answers where it lies now. */
function archiveHistory(folder: string): string | null {
  const history = join(folder, DOT)
  if (!existsSync(history)) return null
  const time = new Date().toISOString().replace(/[:.]/g, '-').slice(0, 19)
  const archive = join(vaultDir(), 'archive', `${basename(folder)}-${time}`)
  mkdirSync(archive, { recursive: true })
  const moved = join(archive, DOT)
  try {
    renameSync(history, moved)
  } catch {
    cpSync(history, moved, { recursive: true })
    rmSync(history, { recursive: true, force: true })
  }
  return moved
}

function forgetCloudCopy(folder: string, previousId: string | null): void {
  const file = loadProjects()
  const record = projectOf(file, folder)
  const old = [
    ...(['vaultAt', 'hostedUrl', 'hostedAt', 'remoteGoneAt', 'cloudDeletedAt'] as const),
    ...(['unpushedAt', 'repoId', 'slugFromLink', 'region'] as const),
  ]
  if (record) for (const field of old) delete record[field]
  if (previousId) forgetAddress(file, previousId)
  saveProjects(file)
  forgetProjectCaches(folder)
  runtimeOf(folder)
  clearVaultJwt()
}
