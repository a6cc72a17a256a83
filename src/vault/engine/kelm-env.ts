import { successorsFolder } from '../../install/files-with-tokens.ts'
import { scriptEnvironment } from '../../install/run-as-script.ts'
import { isDevelopmentBuild } from '../cloud/origins.ts'
import { NEXT_VAR, relayToken, sweepSuccessors } from '../cloud/token-relay.ts'
import type { ReadyInvocation } from './kelm-result.ts'

/** The variable that carries a run's vault token. */
export const TOKEN_VAR = 'VELLORAN_VAULT_JWT'
/** The variable that names a copy's locked links to an offline run. */
export const LOCKED_VAR = 'VELLORAN_LOCKED_LINKS'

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
