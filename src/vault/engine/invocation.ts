import type { KelmInvocation } from './kelm-result.ts'

export type InvocationOptions = { offline?: boolean; repoHint?: string | undefined; alsoRepos?: string[] | undefined }

/** Prepares one engine call: its guards, arguments, environment and vault token. */
export async function kelmInvocation(
  _root: string,
  _args: string[],
  _options: InvocationOptions = {},
): Promise<KelmInvocation> {
  throw new Error('being written')
}
