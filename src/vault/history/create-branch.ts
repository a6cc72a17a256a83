/**
 * Rejects each call with an error and leaves the copy untouched.
 */
export async function createBranch(
  copy: string,
  name: string,
): Promise<{ ok: true; branch: string } | { ok: false; error: string }> {
  throw new Error('not built')
}
