import { asFields, words } from '../../base/json-of.ts'
import { askCloud } from '../cloud/ask-cloud.ts'
import { signedHeaders } from '../cloud/client-identity.ts'
import { currentShareCredential } from '../cloud/credential.ts'
import { apiOrigin, keptOrigins } from '../cloud/origins.ts'
import { isTeamId } from '../cloud/team-requests.ts'

const WAIT_MS = 5000

/** The teams whose boards this account may read, or null when that cannot be told now. */
export async function myTeamIds(): Promise<string[] | null> {
  const credential = currentShareCredential()
  if (credential === '') return null
  try {
    const answer = await askCloud(`${apiOrigin()}/api/teams`, {
      headers: { ...signedHeaders(credential), origin: keptOrigins().auth },
      signal: AbortSignal.timeout(WAIT_MS),
    })
    const { ok, teams } = asFields(await answer.json())
    if (!answer.ok || ok === false || !Array.isArray(teams)) return null
    const open = teams.map(asFields).filter(({ badge }) => badge !== 'visitor')
    return open.flatMap(({ id }) => words(id) ?? []).filter(isTeamId)
  } catch {
    return null
  }
}
