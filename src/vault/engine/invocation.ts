import { resolve } from 'node:path'
import { isId } from '../../base/ids.ts'
import { successorsFolder } from '../../install/files-with-tokens.ts'
import { scriptEnvironment } from '../../install/run-as-script.ts'
import { currentShareCredential } from '../cloud/credential.ts'
import { SIGNED_OUT_WORDS, TOKEN_UNANSWERED } from '../cloud/no-cloud-words.ts'
import { isDevelopmentBuild } from '../cloud/origins.ts'
import { NEXT_VAR, relayToken, sweepSuccessors } from '../cloud/token-relay.ts'
import { floorRefusal } from '../cloud/update-required.ts'
import {
  mintRefused,
  mintTakenDown,
  signInRefused,
  successorsFor,
  vaultJwt,
  vaultJwtAlso,
} from '../cloud/vault-tokens.ts'
import { forgetMovedBy } from './copy-memos.ts'
import { kelmBinaryPath } from './find-kelm.ts'
import { diskRefusal } from './free-space.ts'
import { fromAbove } from './from-above.ts'
import type { KelmInvocation, ReadyInvocation } from './kelm-result.ts'
import { lockedProjects } from './locked-links.ts'
import { vaultRemoteRefusal } from './vault-address.ts'
import { fileSystemIgnoresCase, repoIdAt } from './vault-paths.ts'
import { type Verb, verbIndex, verbOf } from './verbs.ts'

/** The variable that carries a run's vault token. */
export const TOKEN_VAR = 'VELLORAN_VAULT_JWT'
/** The variable that names a copy's locked links to an offline run. */
export const LOCKED_VAR = 'VELLORAN_LOCKED_LINKS'

/** What reads or fills linked folders. The vault knows of a copy's own links only once they are pushed. */
const MEETS_LINKS = new Set(['push', 'sync', 'link', 'reset'])

export type InvocationOptions = {
  offline?: boolean
  /** The repository the vault token is for, when the folder is not, or not yet, a copy of it. */
  repoHint?: string | undefined
  /** Further repositories the vault token must cover. */
  alsoRepos?: string[] | undefined
}

/** Prepares one engine call: its guards, arguments, environment and vault token. */
export async function kelmInvocation(
  root: string,
  args: readonly string[],
  options: InvocationOptions = {},
): Promise<KelmInvocation> {
  const bin = kelmBinaryPath()
  if (!bin) return { fail: 'vault client binary not found' }
  const run = verbOf(args)
  const full = await diskRefusal(root, run)
  if (full) return { fail: full }
  const flags = options.offline ? ['--offline', '--non-interactive'] : ['--non-interactive']
  const ready = { bin, args: [...flags, ...withCaseRename(root, args, run)] }
  const extra: Record<string, string> = run.verb === 'clone' ? { KELM_CLONE_BUNDLE: '1' } : {}

  if (options.offline) {
    forgetMovedBy(root, run)
    const locked = lockedProjects(root)
    if (locked) extra[LOCKED_VAR] = locked
    return { ...ready, env: kelmEnv(extra) }
  }
  const refusal = vaultRemoteRefusal(root, args)
  if (refusal) return { fail: `this project's vault cannot be reached from this build: ${refusal}` }
  const { token, ...minting } = await tokenFor(root, run, options)
  // Asked behind the token, whose refusal may be the first to tell it.
  const tooOld = await floorRefusal()
  if (tooOld) return { fail: tooOld.error }
  if (token) extra[TOKEN_VAR] = token
  // The token itself is made for what is known of the copy.
  forgetMovedBy(root, run)
  return { ...ready, ...minting, env: kelmEnv(extra) }
}

/** On a file system that folds case, a change of letter case alone is staged as a move. */
function withCaseRename(root: string, args: readonly string[], { verb, sub }: Verb): string[] {
  const asIs = verb !== 'stage' || sub === 'move' || sub === 'merge' || args.includes('--case')
  if (asIs || !fileSystemIgnoresCase(root)) return [...args]
  const after = verbIndex(args) + 1
  return [...args.slice(0, after), '--case', 'rename', ...args.slice(after)]
}

type Minting = Pick<ReadyInvocation, 'minted' | 'mintError' | 'remint'> & { token?: string }

async function tokenFor(root: string, { verb }: Verb, options: InvocationOptions): Promise<Minting> {
  const preset = runTokenOf(root)
  if (preset) return { token: preset, minted: {} }
  const id = isId(options.repoHint) ? options.repoHint : (repoIdAt(root) ?? undefined)
  const given = options.alsoRepos ?? []
  const also = given.length > 0 ? given : id && MEETS_LINKS.has(verb) ? await fromAbove().linkedHere(root) : []
  try {
    const token = (id && also.length > 0 && (await vaultJwtAlso(id, also))) || (await vaultJwt(id))
    if (token) return { token, minted: id ? { repository: id } : {}, remint: successorsFor(id, also) }
    if (signInRefused()) return { mintError: SIGNED_OUT_WORDS }
    const isUnanswered = currentShareCredential() !== '' && !mintRefused(id ?? '') && !mintTakenDown(id ?? '')
    return isUnanswered ? { mintError: TOKEN_UNANSWERED } : {}
  } catch (error) {
    const why = String(error instanceof Error ? error.message : error).slice(0, 300)
    const mintError = id ? `the vault's token for ${id} was not made: ${why}` : `the vault's token was not made: ${why}`
    console.warn(`[vault] ${mintError}; kelm runs unauthenticated`)
    return { mintError }
  }
}

const RUN_TOKENS = new Map<string, string>()

/** Presets the vault token of every online run in a folder; without a token the preset ends. */
export function setRunToken(root: string, token?: string): void {
  if (token) RUN_TOKENS.set(resolve(root), token)
  else RUN_TOKENS.delete(resolve(root))
}

function runTokenOf(root: string): string | undefined {
  return RUN_TOKENS.get(resolve(root))
}

const DEFAULTS = { KELM_MAX_CONNECTIONS: '4', KELM_UNCHECKED_MAX: '512' }
let successorsSwept = false

/** Puts the engine's defaults into this process's environment, from where every engine run takes them. */
export function setEngineDefaults(env = process.env): void {
  for (const [name, value] of Object.entries(DEFAULTS)) env[name] ||= value
}

/** The whole environment of an engine run. */
export function kelmEnv(extra: Record<string, string> = {}): NodeJS.ProcessEnv {
  const env = scriptEnvironment({ ...process.env, [NEXT_VAR]: successorDir(), ...extra })
  if (!isDevelopmentBuild()) delete env.VELLORAN_DEV
  return env
}

/** Keeps a run supplied with successors of its token; answers what stops that. */
export function relayFor(invocation: ReadyInvocation): () => void {
  const token = invocation.env[TOKEN_VAR]
  if (!token || !invocation.remint) return () => {}
  return relayToken(token, { dir: successorDir(), remint: invocation.remint })
}

function successorDir(): string {
  const folder = successorsFolder()
  if (!successorsSwept) {
    successorsSwept = true
    sweepSuccessors(folder)
  }
  return folder
}
