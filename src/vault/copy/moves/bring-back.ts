import type { PushOutcome } from './push-now.ts'

/** A push that may bring erased files back into the vault's history. */
export async function bringBackNow(root: string, paths: string[]): Promise<PushOutcome> {
  throw new Error(`not built: ${root} ${paths}`)
}
