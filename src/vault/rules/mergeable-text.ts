/** Whether bytes may be treated as text: not too many, no zero byte, and valid UTF-8. */
export function isMergeableText(_bytes: Uint8Array, _most = 8 * 1024 * 1024): boolean {
  throw new Error('not built')
}
