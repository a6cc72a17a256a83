import { randomBytes } from 'node:crypto'
import { hostname } from 'node:os'
import { basename, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { isId } from '../../base/ids.ts'
import { type HostedAddress, resolveHostedAddress } from '../cloud/resolve-address.ts'
import { shareLink } from '../cloud/share-links.ts'
import { vaultBaseFor } from '../engine/vault-address.ts'
import type { ProjectRecord, ProjectsFile } from './project-record.ts'
import {
  changeProject,
  loadProjects,
  type ProjectsSaved,
  projectOf,
  projectsNow,
  recordAt,
  saveProjects,
} from './projects-file.ts'
import { pendingAddresses, repoIdOf } from './repo-id.ts'

const NAME_MAX = 48
const TAIL_LENGTH = 12

/** Addresses by repository id, for one that could not be written to the file. */
const known = new Map<string, string>()

/** The project's cloud address; one made here is recorded as soon as the folder has a repository. */
export function slugFor(folder: string): string {
  const path = resolve(folder)
  const id = repoIdOf(path)
  const waiting = pendingAddresses.get(path)
  if (!id) {
    const slug = waiting ?? mintSlug(path)
    pendingAddresses.set(path, slug)
    return slug
  }
  // Another process may have given it another one.
  const recorded = projectsNow().slugs?.[id] ?? known.get(id)
  if (recorded) return recorded
  const slug = waiting ?? mintSlug(path)
  pendingAddresses.delete(path)
  recordAddress(loadProjects(), id, slug)
  return slug
}

/** Gives a project that has no cloud copy another address, made of the name that its owner chose. */
export function takeAddress(folder: string, name: string): void {
  const id = repoIdOf(folder)
  const slug = mintSlug(folder, name)
  if (id) recordAddress(loadProjects(), id, slug)
  else pendingAddresses.set(resolve(folder), slug)
  changeProject(folder, record => {
    delete record.slugFromLink
  })
}

/** A new address made of a name, by default the project's, and a random tail. */
export function mintSlug(folder: string, given?: string): string {
  const name = given ?? projectOf(projectsNow(), folder)?.name ?? basename(resolve(folder))
  const tail = randomBytes(8).readBigUInt64BE().toString(36).padStart(TAIL_LENGTH, '0').slice(-TAIL_LENGTH)
  return `${namePart(name)}-${tail}`
}

function namePart(name: string): string {
  const word = name
    .toLowerCase()
    .replace(/[^a-z0-9-]+/g, '-')
    .replace(/^-+|(?<!-)-+$/g, '')
  return word.slice(0, NAME_MAX).replace(/-+$/, '') || 'folder'
}

const ADDRESSES_TRIED = 4
const OFFLINE_WAITS_MS = [1000, 3000]

type ChosenAddress = { ok: true; slug: string; registered: boolean } | { ok: false; error: string }

/** Finds a project the cloud address it can be published at; `registered` when the vault holds that for it already. */
export async function chooseAddress(root: string, repository: string, record: ProjectRecord): Promise<ChosenAddress> {
  let slug = slugFor(root)
  if (record.vaultAt || record.hostedUrl) return { ok: true, slug, registered: true }
  // Taken off the list, or left by this copy alone, it is in the cloud still, under the address that it had.
  const before = await resolveHostedAddress(repository)
  if (before.ok && before.slug && before.repository === repository) {
    recordAddress(loadProjects(), repository, before.slug)
    return { ok: true, slug: before.slug, registered: true }
  }
  for (let tried = 0; tried < ADDRESSES_TRIED; tried++) {
    const holder = await holderOf(slug)
    if (holder.ok && holder.repository === repository) return { ok: true, slug, registered: true }
    if (!holder.ok && holder.code === 'unknown') return { ok: true, slug, registered: false }
    if (!holder.ok && holder.code === 'offline') {
      return { ok: false, error: `could not ask the vault whether the address ${slug} is free: ${holder.error}` }
    }
    if (record.slugFromLink) return { ok: false, error: heldWords(slug, holder) }
    slug = mintSlug(root)
    recordAddress(loadProjects(), repository, slug)
  }
  return { ok: false, error: 'could not find a free address for this project' }
}

async function holderOf(slug: string): Promise<HostedAddress> {
  let holder = await resolveHostedAddress(slug)
  for (const ms of OFFLINE_WAITS_MS) {
    if (holder.ok || holder.code !== 'offline') break
    await wait(ms)
    holder = await resolveHostedAddress(slug)
  }
  return holder
}

function heldWords(slug: string, holder: HostedAddress): string {
  return !holder.ok && holder.code === 'deleted'
    ? `the address ${slug} belonged to a project that was deleted, and an address is never reused. Choose another (\`--as <name>\`)`
    : `the address ${slug} belongs to another project. Choose another (\`--as <name>\`)`
}

/** Records a repository's address and saves the file. */
export function recordAddress(file: ProjectsFile, repository: string, slug: string): ProjectsSaved {
  file.slugs = { ...file.slugs, [repository]: slug }
  known.set(repository, slug)
  return saveProjects(file)
}

/** Removes a repository's address from the file, which the caller saves. */
export function forgetAddress(file: ProjectsFile, repository: string): void {
  delete file.slugs?.[repository]
  known.delete(repository)
}

/** Drops the addresses that no listed project owns; answers how many. The caller saves the file. */
export function pruneSlugRows(file: ProjectsFile): number {
  const owned = repositoriesHere(file)
  const ownerless = Object.keys(file.slugs ?? {}).filter(id => !owned.has(id))
  for (const id of ownerless) forgetAddress(file, id)
  return ownerless.length
}

/** The repository ids of every listed project, as its folder has it and as its record does. */
export function repositoriesHere(file: Readonly<ProjectsFile>): Set<string> {
  const ids = file.projects.flatMap(record => [repoIdOf(record.path), record.repoId])
  return new Set(ids.filter(isId))
}

const SHOWN = ['hostedUrl', 'cloudDeletedAt', 'cloudDeletedUntil', 'remoteGoneAt', 'vaultAt', 'region'] as const

type ShareInfo = {
  url: string
  host: string
  homeRegion?: string
} & Pick<ProjectRecord, (typeof SHOWN)[number]>

/** Where a project is, or would be, in the cloud; undefined when there is no such project. */
export function getShareInfo(path: string): ShareInfo | undefined {
  const record = recordAt(path)
  if (!record) return undefined
  const mode = record.shareMode === 'snapshot' ? '?mode=snapshot' : ''
  return {
    url: `${vaultBaseFor(path)}/${slugFor(path)}${mode}`,
    host: hostname(),
    // A push alone notes no link.
    ...(record.vaultAt && { hostedUrl: shareLink(slugFor(path)) }),
    ...Object.fromEntries(SHOWN.filter(name => record[name] !== undefined).map(name => [name, record[name]])),
    ...(record.home?.region && { homeRegion: record.home.region }),
  }
}

export function resetForTests(): void {
  known.clear()
}
