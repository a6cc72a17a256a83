import type { Refused } from '../../base/refused.ts'
import { askSite } from '../cloud/ask-site.ts'
import { apiOrigin } from '../cloud/origins.ts'
import { givenName } from '../projects/project-names.ts'
import { loadProjects, saveProjects } from '../projects/projects-file.ts'
import { publishedId } from '../projects/repo-id.ts'
import { writeManifest } from './write-manifest.ts'

type Renamed = { ok: true } | { ok: false; error: string; code?: string }

/** Gives a project a new name, on the site too when it is hosted. */
export async function renameProject(root: string, name: string): Promise<Renamed> {
  const called = givenName(name)
  if (called === '') return { ok: false, error: 'give the project a name' }
  if (!loadProjects().projects.some(record => record.path === root)) return { ok: false, error: 'project not found' }
  const repository = publishedId(root)
  const refusal = repository ? await renameOnSite(repository, called) : undefined
  if (refusal) return refusal

  const file = loadProjects()
  const record = file.projects.find(known => known.path === root)
  if (!record) return { ok: false, error: 'project not found' }
  record.name = called
  const saved = saveProjects(file)
  if (saved.ok) writeManifest(record)
  return saved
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
