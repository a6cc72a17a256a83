export type ResolveChoice = 'mine' | 'theirs' | 'file'
export type Resolved = { ok: true } | { ok: false; error: string }

/** Ends a waiting merge by one side's files, or by the files as the person fixed them. */
export async function resolveConflict(root: string, choice: ResolveChoice): Promise<Resolved> {
  throw new Error(`not built: ${root} ${choice}`)
}

export async function abortMerge(root: string): Promise<Resolved> {
  throw new Error(`not built: ${root}`)
}
