/*
 * Lists, sets and unsets the secrets of a project or a team through the account's site. Each
 * request is turned into a place, after the name is checked where there is one, and then goes
 * through one shared call that adds the credential. A failed request comes back as a refusal with
 * `ok: false` instead of being thrown.
 */
import { asFields, words } from '../../base/json-of.ts'
import type { Refused } from '../../base/refused.ts'
import { tryLater } from '../cloud/ask-cloud.ts'
import { siteAnswer } from '../cloud/ask-site.ts'
import { currentShareCredential } from '../cloud/credential.ts'
import { apiOrigin } from '../cloud/origins.ts'
import { isSecretName, secretNameLike } from '../rules/action-types.ts'
import { failureWords } from './runner-cloud.ts'
import { type AskedPlace, placeQuery, secretPlace } from './runner-place.ts'

const TIMEOUT_MS = 30_000

/**
 * Handed out as a copy, so a caller that changes its answer leaves this one as it is.
 */
export const NO_SECRET_PLACE: Refused = {
  ok: false,
  code: 'not_published',
  error: 'a secret belongs to a project in the vault or to a team: publish the project first, or name a team',
}

/** The cloud's own answer; its members beside these are passed on as they came. */
type SecretsAnswer = ({ ok: true } | Refused) & Record<string, unknown>

/** The names of a place's secrets. Their values only ever go to a machine that claims a run. */
export async function actionSecrets(asked: AskedPlace): Promise<SecretsAnswer> {
  const place = secretPlace(asked)
  return place ? secretsCall(`/api/secrets?${placeQuery(place)}`) : { ...NO_SECRET_PLACE }
}

/**
 * The name is trimmed but the value is not: blanks around it are sent as given, and only a value
 * of no characters is refused.
 */
export async function actionSecretSet(asked: AskedPlace, name: string, value: string): Promise<SecretsAnswer> {
  const wanted = name.trim()
  const refusal = secretNameRefusal(wanted)
  if (refusal) return { ...refusal }
  if (value === '') return { ok: false, code: 'empty_value', error: 'the value is empty: nothing set' }
  const place = secretPlace(asked)
  return place ? secretsCall('/api/secrets/set', { ...place, name: wanted, value }) : { ...NO_SECRET_PLACE }
}

export async function actionSecretUnset(asked: AskedPlace, name: string): Promise<SecretsAnswer> {
  const wanted = name.trim()
  const refusal = secretNameRefusal(wanted)
  if (refusal) return { ...refusal }
  const place = secretPlace(asked)
  return place ? secretsCall('/api/secrets/unset', { ...place, name: wanted }) : { ...NO_SECRET_PLACE }
}

/**
 * Expects a name that is already trimmed; null means that it can be used.
 */
export function secretNameRefusal(name: string): Refused | null {
  if (name === '')
    return { ok: false, code: 'bad_name', error: 'which secret? Name it: `quarn action-secrets set <NAME>`' }
  if (isSecretName(name)) return null
  // The lookahead puts an underscore before a leading digit without replacing it: `2FA_KEY`
  // becomes `_2FA_KEY`.
  const suggestion = secretNameLike(name).replace(/^(?=\d)/, '_')
  return {
    ok: false,
    code: 'bad_name',
    error: `"${name}" is not a secret's name: CAPITALS, digits and underscores, not starting with a digit (it becomes an environment variable), for example ${suggestion}`,
  }
}

async function secretsCall(route: string, body?: Record<string, unknown>): Promise<SecretsAnswer> {
  const credential = currentShareCredential()
  if (credential === '') return { ok: false, code: 'sign_in_required', error: 'sign in first: `quarn auth login`' }
  try {
    const { ok, status, value } = await siteAnswer(apiOrigin() + route, credential, { body, timeoutMs: TIMEOUT_MS })
    // `typeof null` is 'object' too, so null needs its own test.
    if (value === null || typeof value !== 'object')
      return { ok: false, error: `${route} answered ${status} with no JSON${tryLater(status)}` }
    const said = asFields(value)
    // A success status is not enough when the body says `ok: false`; a body without `ok` counts as
    // success. Here and below `ok` comes after the spread, so it wins over the cloud's own member.
    if (ok && said.ok !== false) return { ...said, ok: true }
    const error = words(said.message) ?? words(said.error) ?? `${route} answered ${status}${tryLater(status)}`
    return { ...said, ok: false, error }
  } catch (error) {
    // The cause, where there is one, is told in place of the error that wraps it.
    return {
      ok: false,
      code: 'unreachable',
      error: `the account could not be reached: ${failureWords((error as Error).cause ?? error)}`,
    }
  }
}
