import { recordsWith } from '../../base/json-of.ts'
import { askSite } from '../cloud/ask-site.ts'
import { keptOrigins } from '../cloud/origins.ts'
import { repoIdAt } from '../engine/vault-paths.ts'

type People =
  | {
      ok: true
      role: unknown
      runs: boolean
      repositoryId: string
      team: unknown
      publicLink: boolean
      people: object[]
    }
  | { ok: false; people: []; error: string }

/** Who can open a project. */
export async function projectPeople(root: string): Promise<People> {
  const repository = repoIdAt(root)
  if (!repository) return { ok: false, people: [], error: 'this project has no repository yet' }
  const asked = await askSite(`${keptOrigins().auth}/api/vault/people?repository=${repository}`, {
    signIn: 'sign in to see who can open this',
  })
  if (!asked.ok) return { ok: false, people: [], error: asked.error }
  const { said } = asked
  return {
    ok: true,
    role: said.role,
    runs: Boolean(said.runs),
    repositoryId: repository,
    team: said.team ?? null,
    publicLink: said.publicLink === true,
    people: recordsWith(said.people),
  }
}
