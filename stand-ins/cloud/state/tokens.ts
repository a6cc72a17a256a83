import { randomBytes } from 'node:crypto'
import type { CloudState } from './cloud-state.ts'
import { withOwnKey } from './own-proof.ts'
import { seal, sealHolds } from './seal.ts'

/** What a scoped token opens: the whole account, one repository with those linked into it, or one team's board. */
export type TokenScope =
  | { kind: 'account' }
  | { kind: 'repository'; repository: string; also: string[]; run?: RunScope }
  | { kind: 'board'; board: string }

/** An action's run pushes one save, to its own branch, while its machine holds the lease. */
type RunScope = { number: number; lease: string }

export type Token = TokenScope & {
  /** The account it was minted for. */
  sub: string
  /** The team that owns the repository, or whose board it is. */
  team?: string
  /** The access number of each repository when it was minted. */
  scopes: Record<string, number>
  iat: number
  exp: number
  jti: string
}

/** A seal as text; the cloud's own key follows. */
const SEAL_LENGTH = 43

/** Signs a token. Its end, `exp`, is in seconds, as its readers expect. */
export function signToken(state: CloudState, token: Omit<Token, 'jti'>): string {
  const head = part({ alg: 'HS256', typ: 'JWT' })
  const body = part({ ...token, jti: randomBytes(9).toString('base64url') })
  return withOwnKey(state, `${head}.${body}.${seal(state, 'token', `${head}.${body}`).toString('base64url')}`)
}

/** The token as it was signed here, or undefined. Whether it is still in force is not judged. */
export function readToken(state: CloudState, text: string): Token | undefined {
  const [head, body, sign, ...more] = text.split('.')
  if (head === undefined || body === undefined || sign === undefined || more.length > 0) return undefined
  if (!sealHolds(state, 'token', `${head}.${body}`, sign.slice(0, SEAL_LENGTH))) return undefined
  return JSON.parse(Buffer.from(body, 'base64url').toString('utf8')) as Token
}

function part(value: unknown): string {
  return Buffer.from(JSON.stringify(value)).toString('base64url')
}
