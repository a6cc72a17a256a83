/** Takes private keys out of what is staged and remembers them. */
export async function holdPrivateKeys(
  _root: string,
  _holdId: string,
): Promise<{ ok: true } | { ok: false; out: string }> {
  throw new Error('not built')
}
