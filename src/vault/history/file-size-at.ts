/**
 * Rejects its promise on every call, so callers never receive an `ok: false` answer.
 */
export async function fileSizeAt(
  copy: string,
  file: string,
  save: string,
): Promise<{ ok: true; size: number } | { ok: false; error: string }> {
  throw new Error('not built')
}
