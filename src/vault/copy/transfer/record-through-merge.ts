export type RecordBefore = { mine: string; base: string | null }

/** The superposition record as it stands before an engine merge, when the merge could lose some of it. */
export async function recordBeforeMerge(root: string, args: string[]): Promise<RecordBefore | null> {
  throw new Error(`not built: ${root} ${args}`)
}

/** Brings back into the record what the engine's merge of it dropped, as a save of its own. */
export async function keepEveryRecord(root: string, before: RecordBefore): Promise<void> {
  throw new Error(`not built: ${root} ${before.base}`)
}
