import { join } from 'node:path'
import { plainLine } from '../../base/plain-text.ts'
import type { Refused } from '../../base/refused.ts'
import { replaceFile } from '../../base/replace-file.ts'
import { askSite } from '../cloud/ask-site.ts'
import type { Shares } from '../cloud/cloud-projects.ts'
import { apiOrigin } from '../cloud/origins.ts'
import { repoIdAt } from '../engine/vault-paths.ts'
import { viewVerdict } from '../history/view-rules-file.ts'
import { MANIFEST_FILE, manifestText, type Named, sharedName } from '../projects/manifest.ts'
import { folderNameFor } from '../projects/new-project-folder.ts'
import { freeNameIn, givenName } from '../projects/project-names.ts'
import type { ProjectRecord } from '../projects/project-record.ts'
import { loadProjects, saveProjects } from '../projects/projects-file.ts'
import { publishedId } from '../projects/repo-id.ts'

type Renamed = { ok: true } | { ok: false; error: string; code?: string }

/** Gives a project a new name, on the site too when it is hosted. */
export async function renameProject(root: string, name: string): Promise<Renamed> {
  const called = givenName(name)
  if (called === '') return { ok: false, error: 'give the project a name' }
  const known = loadProjects().projects.find(record => record.path === root)
  if (!known) return { ok: false, error: 'project not found' }
  // One of several copies here can have a name of its own: all of them would be called so, and other people's.
  const shared = sharedName({ ...known, name: called })
  const repository = shared === undefined ? null : publishedId(root)
  const refusal = repository ? await renameOnSite(repository, shared!) : undefined
  if (refusal) return refusal

  const file = loadProjects()
  const record = file.projects.find(known => known.path === root)
  if (!record) return { ok: false, error: 'project not found' }
  record.name = called
  const saved = saveProjects(file)
  if (saved.ok && shared !== undefined) writeManifest(record)
  if (saved.ok || !repository) return saved
  return { ...saved, error: `it is called ${called} for everybody now, but not on this computer: ${saved.error}` }
}

async function renameOnSite(repository: string, name: string): Promise<Refused | undefined> {
  const renamed = await askSite(`${apiOrigin()}/api/vault/rename`, {
    body: { repository, name },
    signIn: 'sign in to rename a hosted project',
    refused: status => `the rename was refused (${status})`,
    unreached: 'could not reach the site: ',
  })
  return renamed.ok ? undefined : renamed
}

/**
 * Takes over the names that projects were given on the site. Each comes over once: a name given here afterwards stands
 * until the site's changes again.
 */
export function takeCloudNames(shares: Shares): void {
  const names = new Map(
    [...(shares.projects ?? []), ...(shares.received ?? [])].flatMap(({ repositoryId, displayName, name: address }) => {
      const name = plainLine(displayName)
      return repositoryId && name !== '' ? [[repositoryId, { name, address }] as const] : []
    }),
  )
  if (names.size === 0) return
  const file = loadProjects()
  const taken = file.projects.flatMap(record => {
    const { name: given, address = '' } = (record.vaultAt && names.get(repoIdAt(record.path) ?? '')) || {}
    if (given === undefined || given === record.lastCloudName) return []
    // The site calls a new project by its address, until it hears the name a moment later.
    if (record.lastCloudName === undefined && given === folderNameFor(address)) return []
    const wanted = record.copyLabel ? `${given} (${record.copyLabel})` : given
    const projects = file.projects.filter(other => other !== record)
    const name = wanted === record.name ? wanted : freeNameIn({ ...file, projects }, wanted)
    const isRenamed = name !== record.name
    record.name = name
    record.lastCloudName = given
    // The file travels with the project, which is called otherwise only here.
    return [{ path: record.path, name: given, isRenamed }]
  })
  if (taken.length === 0 || !saveProjects(file).ok) return
  for (const project of taken) if (project.isRenamed) writeManifest(project)
}

/** Writes the project's name into its folder, where the copy takes that file in: else it would be in the way later. */
export function writeManifest(record: Pick<ProjectRecord, 'path'> & Named): void {
  const { path } = record
  if (!viewVerdict(path, MANIFEST_FILE).inView) return
  try {
    // In place of a link of that name, which may have come with the folder and lead to a file of this person's.
    replaceFile(join(path, MANIFEST_FILE), manifestText(record))
  } catch {}
}
