import type { PathSince } from '../record/superposition-record.ts'

export type LaterSave = { number: number; signature: string; message: string; by: string }

/** Whether a clashing file was deleted or moved by a later save. */
export async function goneSince(root: string, path: string, keptSave: string): Promise<PathSince | null> {
  throw new Error(`not built: ${root} ${path} ${keptSave}`)
}

/** The saves that changed a file after its clash; null when it stands as it did, empty when they are too old to list. */
export async function laterSavesOf(root: string, path: string, clashSave: string): Promise<LaterSave[] | null> {
  throw new Error(`not built: ${root} ${path} ${clashSave}`)
}
