import { fieldsOf, words } from '../../base/json-of.ts'
import { tryLater } from '../cloud/answered-words.ts'
import { askCloud, textOfAnswer } from '../cloud/ask-cloud.ts'
import { signedHeaders } from '../cloud/client-identity.ts'
import { currentShareCredential } from '../cloud/credential.ts'
import { apiOrigin } from '../cloud/origins.ts'
import { repoIdAt } from '../engine/repo-id-at.ts'
import { givenName } from '../projects/project-names.ts'
import { isPublished, loadProjects, saveProjects } from '../projects/projects-file.ts'
import { writeManifest } from './write-manifest.ts'

const TIMEOUT_MS = 10_000

export type Renamed = { ok: true } | { ok: false; error: string; code?: string }

/** Gives a project a new name, on the site too when it is hosted. */
export async function renameProject(root: string, name: string): Promise<Renamed> {
  const called = givenName(name)
  if (called === '') return { ok: false, error: 'give the project a name' }
  if (!loadProjects().projects.some(record => record.path === root)) return { ok: false, error: 'project not found' }
  const repository = isPublished(root) ? repoIdAt(root) : null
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

async function renameOnSite(repository: string, name: string): Promise<Renamed | undefined> {
  const credential = currentShareCredential()
  if (!credential) return { ok: false, error: 'sign in to rename a hosted project' }
  try {
    const answer = await askCloud(`${apiOrigin()}/api/vault/rename`, {
      method: 'POST',
      headers: { ...signedHeaders(credential), 'content-type': 'application/json' },
      body: JSON.stringify({ repository, name }),
      signal: AbortSignal.timeout(TIMEOUT_MS),
    })
    const said = fieldsOf(await textOfAnswer(answer))
    if (answer.ok && said.ok === true) return undefined
    const code = words(said.code)
    const error = words(said.error) ?? `the rename was refused (${answer.status})${tryLater(answer.status)}`
    return { ok: false, error, code }
  } catch (error) {
    return { ok: false, error: `could not reach the site: ${(error as Error).message.slice(0, 140)}` }
  }
}
