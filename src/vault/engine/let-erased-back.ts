import { resolve } from 'node:path'

const asked = new Map<string, string[]>()

/** While `push` runs, pushes of this folder may bring these erased files back into the history. */
export async function bringingBack<T>(root: string, paths: readonly string[], push: () => Promise<T>): Promise<T> {
  const key = keyOf(root)
  // One beside it is refused, and takes nothing from the push that goes on.
  if (asked.has(key)) return push()
  asked.set(key, [...paths])
  try {
    return await push()
  } finally {
    asked.delete(key)
  }
}

/** The environment that tells a push what it may bring back. */
export function bringBackEnv(root: string): Record<string, string> {
  const paths = asked.get(keyOf(root))
  return paths ? { KELM_BRING_BACK: paths.map(encodeURIComponent).join(',') || '1' } : {}
}

function keyOf(root: string): string {
  return resolve(root).toLowerCase()
}
