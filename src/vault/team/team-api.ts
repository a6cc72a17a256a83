import { asFields, words } from '../../base/json-of.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { tryLater } from '../cloud/answered-words.ts'
import { siteAnswer } from '../cloud/ask-site.ts'
import { currentShareCredential } from '../cloud/credential.ts'
import { apiOrigin } from '../cloud/origins.ts'
import { isTeamId } from '../cloud/team-requests.ts'
import { SIGN_IN_FIRST } from '../cloud/vault-requests.ts'

const TIMEOUT_MS = 8000

type TeamApiAnswer = { status: number; json: unknown }

/** Asks one of a team's routes of the account API, `rest` below the team itself. Throws what the network throws. */
export async function teamApi(
  team: string,
  rest = '',
  { method = 'GET', body }: { method?: string; body?: unknown } = {},
): Promise<TeamApiAnswer> {
  const credential = currentShareCredential()
  if (credential === '') return { status: 401, json: { ok: false, error: SIGN_IN_FIRST } }
  const address = `${apiOrigin()}/api/teams/${encodeURIComponent(team)}${rest}`
  const { status, value } = await siteAnswer(address, credential, { method, body, timeoutMs: TIMEOUT_MS })
  return { status, json: value }
}

/** The refusal of an answer, in the API's own words when it has some. */
export function teamApiRefusal({ status, json }: TeamApiAnswer, what: string): Refused {
  return refused(words(asFields(json).error) ?? `${what} (${status})${tryLater(status)}`)
}

/** Why this is no team to ask about, or undefined. An id that is a path's "..", say, would reach another route. */
export function teamIdRefusal(team: string): Refused | undefined {
  return isTeamId(team) ? undefined : refused(`${team} is not a team's id`)
}
