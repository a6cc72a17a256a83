import { asFields, words } from '../../base/json-of.ts'
import { askSite } from '../cloud/ask-site.ts'
import { apiOrigin } from '../cloud/origins.ts'
import { isTeamId } from '../cloud/team-requests.ts'

const WAIT_MS = 5000

/** The teams whose boards this account may read, or null when that cannot be told now. */
export async function myTeamIds(): Promise<string[] | null> {
  const asked = await askSite(`${apiOrigin()}/api/teams`, { timeoutMs: WAIT_MS })
  if (!asked.ok || !Array.isArray(asked.said.teams)) return null
  const open = asked.said.teams.map(asFields).filter(({ badge }) => badge !== 'visitor')
  return open.flatMap(({ id }) => words(id) ?? []).filter(isTeamId)
}
