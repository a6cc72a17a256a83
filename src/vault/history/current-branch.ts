/**
 * Rejects each call with an error instead of answering a branch.
 */
export async function currentBranchOf(
  copy: string,
): Promise<{ ok: true; branch: string } | { ok: false; error: string }> {
  throw new Error('not built')
}
