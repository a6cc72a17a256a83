import { asFields, jsonOf } from '../../base/json-of.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { answeredWords, isBusyStatus, ownWords } from './ask-cloud.ts'
import { currentShareCredential } from './credential.ts'
import { askWithToken, repositoryTokens, SIGN_IN_FIRST, type TokenSource, whyNoToken } from './vault-requests.ts'
import { boardJwt, forgetBoardJwt, mintRefused } from './vault-tokens.ts'

const TIMEOUT_MS = 30_000
/** How long to wait before each attempt: the vault takes a moment to hear of a change that made a token stale. */
const WAITS_MS = [0, 0, 5000]

export const BOARD_CLOSED = "your badge on this project's team does not open its board (a visitor reads no posts)"

type TeamRequest = {
  method?: string
  query?: URLSearchParams
  body?: unknown
  stop?: AbortSignal | undefined
}
export type TeamAnswer = { status: number; json: unknown; text: string }

/**
 * Asks a team's board. Throws "sign in first", `BOARD_CLOSED` and what the network throws; every answer of the vault is
 * the caller's to judge.
 */
export function boardFetch(team: string, request: TeamRequest): Promise<TeamAnswer> {
  return teamAsk(`/v1/teams/${encodeURIComponent(team)}/board`, request, {
    token: () => boardJwt(team),
    forget: () => forgetBoardJwt(team),
    whyNone: () => whyNoBoardToken(team),
  })
}

/** Asks one of the routes that a project's claims, runs and sightings of agents have beside it; fails as `boardFetch` does. */
export function projectFetch(repository: string, request: TeamRequest & { route: string }): Promise<TeamAnswer> {
  return teamAsk(`/v1/repositories/${repository}/${request.route}`, request, repositoryTokens(repository))
}

/** The fields of an answer, or the refusal of whoever got none. */
export async function fieldsAnswered(
  asked: Promise<TeamAnswer>,
): Promise<{ ok: true; said: Record<string, unknown> } | Refused> {
  try {
    const answer = await asked
    if (answer.status !== 200 || answer.json === null) return refused(threadError(answer))
    return { ok: true, said: asFields(answer.json) }
  } catch (error) {
    return refused((error as Error).message)
  }
}

/** The words of an answer that refuses, in one line. */
export function threadError(answer: TeamAnswer): string {
  return ownWords(answer.text) || answeredWords(answer)
}

/** The word for programs in an answer that refuses, when it has one. */
export function threadCode({ json }: Pick<TeamAnswer, 'json'>): { code?: string } {
  const { code } = asFields(json)
  return typeof code === 'string' && /^[a-z_]{1,40}$/.test(code) ? { code } : {}
}

export function isTeamId(value: unknown): value is string {
  return typeof value === 'string' && /^[A-Za-z0-9_-]{1,64}$/.test(value)
}

async function teamAsk(route: string, request: TeamRequest, source: TokenSource): Promise<TeamAnswer> {
  const { method, query, body, stop } = request
  const { status, text } = await askWithToken(
    `${route}${query?.size ? `?${query}` : ''}`,
    {
      timeoutMs: TIMEOUT_MS,
      ...(method && { method }),
      ...(body !== undefined && { headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) }),
    },
    source,
    { waitsMs: WAITS_MS, stop },
  )
  return { status, json: jsonOf(text), text }
}

/** A person who is signed in and refused a board's token may not read it; without a refusal the hub is out of reach. */
function whyNoBoardToken(team: string): string {
  const board = `board:${team}`
  return currentShareCredential() !== '' && mintRefused(board) ? BOARD_CLOSED : whyNoToken(board)
}

/** Whether a request failed because this person may not make it, rather than for want of an answer. */
export function isShutOut(error: string): boolean {
  return error === SIGN_IN_FIRST || error === BOARD_CLOSED
}

/** Whether the vault did not answer the question: it cannot now, or a page or half an answer came in its place. */
export function isUnavailable({ status, json }: Pick<TeamAnswer, 'status' | 'json'>): boolean {
  return isBusyStatus(status) || (status === 200 && json === null)
}
