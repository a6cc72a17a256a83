export type SuperposeAnswer = { ok: true; paths: string[] } | { ok: false; error: string }

/** Turns a waiting merge into a superposition: both versions of every clashing file are kept, as one save. */
export async function superposeClash(root: string, status: string, clashing: string[]): Promise<SuperposeAnswer> {
  throw new Error(`not built: ${root} ${status} ${clashing}`)
}
