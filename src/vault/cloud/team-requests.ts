import { setTimeout as pause } from 'node:timers/promises'
import { asFields, jsonOf } from '../../base/json-of.ts'
import { withTimeLimit } from '../../base/time-limit.ts'
import { answeredWords, ownWords } from './answered-words.ts'
import { askCloud, isBusyStatus, textOfAnswer } from './ask-cloud.ts'
import { signedHeaders } from './client-identity.ts'
import { currentShareCredential } from './credential.ts'
import { vaultHttpsBase } from './origins.ts'
import { isStaleAnswer, SIGN_IN_FIRST, whyNoToken } from './vault-requests.ts'
import { boardJwt, forgetBoardJwt, forgetVaultJwt, mintRefused, vaultJwt } from './vault-tokens.ts'

const TIMEOUT_MS = 30_000
/** How long to wait before each attempt: the vault takes a moment to hear of a change that made a token stale. */
const WAITS_MS = [0, 0, 5000]

export const BOARD_CLOSED = "your badge on this project's team does not open its board (a visitor reads no posts)"

export type TeamRequest = {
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
  return askWithToken(`/v1/teams/${encodeURIComponent(team)}/board`, request, {
    token: () => boardJwt(team),
    forget: () => forgetBoardJwt(team),
    whyNone: () => whyNoBoardToken(team),
  })
}

/** Asks one of the routes that a project's claims, runs and sightings of agents have beside it; fails as `boardFetch` does. */
export function projectFetch(repository: string, request: TeamRequest & { route: string }): Promise<TeamAnswer> {
  return askWithToken(`/v1/repositories/${repository}/${request.route}`, request, {
    token: () => vaultJwt(repository),
    forget: () => forgetVaultJwt(repository),
    whyNone: () => whyNoToken(repository),
  })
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

type Tokens = { token(): Promise<string | null>; forget(): void; whyNone(): string }

async function askWithToken(route: string, request: TeamRequest, tokens: Tokens): Promise<TeamAnswer> {
  const { method = 'GET', query, body, stop } = request
  const address = `${vaultHttpsBase()}${route}${query?.size ? `?${query}` : ''}`
  for (let attempt = 1; ; attempt++) {
    await pause(WAITS_MS[attempt - 1], undefined, stop ? { signal: stop } : {})
    const token = await tokens.token()
    if (token === null) throw new Error(tokens.whyNone())
    const { status, text } = await withTimeLimit(TIMEOUT_MS, stop, async signal => {
      const headers = { ...signedHeaders(token), ...(body !== undefined && { 'content-type': 'application/json' }) }
      const answer = await askCloud(address, {
        method,
        headers,
        signal,
        ...(body !== undefined && { body: JSON.stringify(body) }),
      })
      return { status: answer.status, text: await textOfAnswer(answer) }
    })
    if (!isStaleAnswer(status, text) || attempt === WAITS_MS.length) return { status, json: jsonOf(text), text }
    tokens.forget()
  }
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
