import type { KelmResult } from './kelm-result.ts'

export type KelmOptions = {
  /** The whole time the run may take; 120 s when absent. */
  timeoutMs?: number
  /** No vault token, no contact with the vault. */
  offline?: boolean
  /** The repository the vault token is for, when the folder is not, or not yet, a copy of it. */
  repoHint?: string | undefined
  /** Further repositories the vault token must cover. */
  alsoRepos?: string[] | undefined
}

/** Runs the engine once in a project folder. Failures and refusals are answered, never thrown. */
export async function kelm(_root: string, _args: string[], _options: KelmOptions = {}): Promise<KelmResult> {
  throw new Error('being written')
}

/** One run with its guards, token and retry but without the steps around runs: for callers that are such a step. */
export async function kelmRunOnce(_root: string, _args: string[], _options: KelmOptions = {}): Promise<KelmResult> {
  throw new Error('being written')
}
