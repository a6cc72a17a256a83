import { existsSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { staleWaitMs } from '../cloud/stale-wait.ts'
import { forgetVaultJwt } from '../cloud/vault-tokens.ts'
import { fromAbove } from './from-above.ts'
import type { KelmResult, ReadyInvocation } from './kelm-result.ts'
import { LOCAL_HISTORY_ONLY } from './output/sync-output.ts'
import { STALE_TOKEN } from './output/why-stopped.ts'
import { traceStale } from './trace.ts'
import { cloneDestination } from './verbs.ts'

type Minted = ReadyInvocation['minted']
type Attempt = { result: KelmResult; minted?: Minted }

/** Whether a run is to be made once more with a fresh token. */
export function staleTokenRetry(minted: Minted, result: KelmResult): boolean {
  if (!minted) return false
  return (!result.ok && STALE_TOKEN.test(result.out)) || LOCAL_HISTORY_ONLY.test(result.out)
}

/** Makes an attempt, and a second one with a fresh token when the vault found the first one's stale. */
export async function withTokenRetry(
  root: string,
  args: readonly string[],
  repository: string | undefined,
  attempt: () => Promise<Attempt>,
): Promise<KelmResult> {
  const destination = cloneDestination(root, args)
  const existedBefore = destination !== undefined && existsSync(destination)
  const { result, minted } = await attempt()
  if (!staleTokenRetry(minted, result)) return result
  traceStale(args, result)
  forgetVaultJwt(minted?.repository)
  if (/changed since this token was minted/.test(result.out)) await sleep(staleWaitMs(result.out))
  if (destination) await fromAbove().clearRefusedClone({ destination, existedBefore, repository, args })
  return (await attempt()).result
}
