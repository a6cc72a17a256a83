import { kelm } from '../engine/kelm.ts'
import type { KelmResult } from '../engine/kelm-result.ts'
import { engineSaid } from '../engine/said.ts'
import { isPublished } from '../projects/projects-file.ts'

/** A read of the engine from what this copy has, and from the vault only when that lacks a piece: most of it is here. */
export async function hereElseOnVault(root: string, args: readonly string[]): Promise<KelmResult> {
  const here = await kelm(root, args, { offline: true })
  return !here.ok && engineSaid(here.out, 'cannot read without a piece') && isPublished(root) ? kelm(root, args) : here
}
