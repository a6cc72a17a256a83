import type { KeptVersion, OtherVersion, PathSince, RecordRefusal } from '../record/superposition-record.ts'
import type { KeptCopy } from '../record/swaps-record.ts'

export type Labelled<Side> = Side & { label: string }

/** One clash kept side by side, as this computer shows it. */
export type ShownClash = {
  path: string
  kept: KeptVersion
  versions: OtherVersion[]
  /** The set-aside place swapped in here, or "kept". */
  here: string
  beside: string[]
  since?: PathSince
}

export type SettledSide = { by: string; choice: string; save: string }
export type SettledTwice = { standing: SettledSide; others: SettledSide[] }

export type OpenClash = Omit<ShownClash, 'kept' | 'versions'> & {
  kept: Labelled<KeptVersion>
  versions: Labelled<OtherVersion>[]
  savedSince: number
  settledTwice?: SettledTwice
}

export type Superpositions = { ok: true; open: ShownClash[]; refused?: RecordRefusal[]; keptBeside?: KeptCopy[] }

export function superpositionsOf(root: string): Superpositions {
  throw new Error(`not built: ${root}`)
}

/** The open clashes with readable names, and what happened to each file since. */
export async function superpositionsLabelled(root: string): Promise<{ ok: true; open: OpenClash[] }> {
  throw new Error(`not built: ${root}`)
}
