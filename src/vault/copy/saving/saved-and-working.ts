/** A changed file's bytes at the copy's save and on disk. */
export async function savedAndWorking(
  _root: string,
  _rel: string,
  _change: string,
): Promise<{ ok: true; saved: Buffer; working: Buffer } | { ok: false; error: string }> {
  throw new Error('not built')
}
