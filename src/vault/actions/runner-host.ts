import { plainLine } from '../../base/plain-text.ts'
import { commitIdentity } from '../../install/author.ts'
import { vaultHost } from '../../install/vault-host.ts'
import { currentShareCredential } from '../cloud/credential.ts'
import { apiOrigin, keptOrigins, vaultHttpsBase } from '../cloud/origins.ts'
import { forgetVaultJwt, vaultJwt } from '../cloud/vault-tokens.ts'
import { setRunToken } from '../engine/invocation.ts'
import { kelm } from '../engine/kelm.ts'
import type { KelmResult } from '../engine/kelm-result.ts'
import { viewRulesFor } from '../rules/view-lines.ts'

/** Everything through which a runner reaches the rest of the system. */
export type RunnerHost = {
  kelm(folder: string, args: readonly string[], options: EngineOptions): Promise<KelmResult>
  commitIdentity(): string
  vaultHttps(): string
  cloneUrl(repository: string): string
  vaultJwt(repository: string): Promise<string | null>
  forgetJwt(repository: string): void
  session(): string
  apiOrigin(): string
  dataDir(): string
  viewRules(kept: { path: string; dir?: boolean }[]): string
  /** Sets the vault token of the engine's online runs in a folder, or ends it. */
  setRunToken(folder: string, token?: string): void
  /** Told what goes on, a line at a time. */
  say: Say
  fetch?: typeof fetch
}

type EngineOptions = { timeoutMs: number; offline?: boolean; repoHint?: string }
export type Say = (line: string) => void

export function runnerHost(say: Say = () => {}): RunnerHost {
  return {
    kelm,
    commitIdentity,
    vaultHttps: vaultHttpsBase,
    cloneUrl: repository => `${keptOrigins().vault}/${repository}`,
    vaultJwt,
    forgetJwt: forgetVaultJwt,
    session: currentShareCredential,
    apiOrigin,
    dataDir: () => vaultHost().userDataDir(),
    viewRules: viewRulesFor,
    setRunToken,
    // Other people name actions, branches and steps: none of those names begins a line of its own.
    say: line => say(`  ${plainLine(line)}`),
  }
}
