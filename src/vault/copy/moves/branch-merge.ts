export type MergeAnswer =
  | { ok: true; target: string; superposed?: string[]; detail?: string }
  | { ok: false; target?: string; code?: string; conflictFiles?: string[]; error: string }

/** Merges another branch into the one the copy stands on. */
export async function mergeBranch(root: string, branch: string, message?: string): Promise<MergeAnswer> {
  throw new Error(`not built: ${root} ${branch} ${message}`)
}
