import type { KelmResult } from '../engine/kelm-result.ts'
import { needsVault } from '../engine/output/why-stopped.ts'
import { recordAt } from '../projects/projects-file.ts'

/** Runs the engine with what this copy has, which mostly is enough, and with the vault only for what that lacks. */
export async function hereElseOnVault<R extends KelmResult>(
  root: string,
  run: (offline: boolean) => Promise<R>,
): Promise<R> {
  const here = await run(true)
  return mayDoOnVault(root, here) ? run(false) : here
}

/** Whether an offline run failed for want of what the vault may have. A copy that just came from there is no project yet. */
export function mayDoOnVault(root: string, run: KelmResult): boolean {
  if (!needsVault(run)) return false
  const record = recordAt(root)
  return !record || record.vaultAt !== undefined
}
