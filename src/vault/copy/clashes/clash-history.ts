import type { KeptVersion, OtherVersion, PathSince } from '../record/superposition-record.ts'
import type { Labelled } from './open-clashes.ts'

/** The save that opened or settled a clash. */
export type SaveMark = { save: string; number: number; by: string; date: string }

export type PastClash = {
  path: string
  kept: Labelled<KeptVersion>
  versions: Labelled<OtherVersion>[]
  opened: SaveMark | null
  settled: SaveMark | null
  since?: PathSince
}

export type ClashHistory = { ok: true; open: PastClash[]; settled: PastClash[]; read: number; more: boolean }

/** The open clashes and, with `all`, when each was opened and those already settled, newest first. */
export async function superposedClashes(
  root: string,
  options: { path?: string; all?: boolean; limit?: number; local?: boolean } = {},
): Promise<ClashHistory> {
  throw new Error(`not built: ${root} ${options.path}`)
}
