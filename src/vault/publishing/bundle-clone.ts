import type { PublishIntent } from '../cloud/publish-intent.ts'

export type BundleCloned =
  { ok: true; path: string; name: string; id: string; branches: number; saves: number } | { ok: false; error: string }

/** Makes a new local project, with an id of its own, from a bundle. */
export async function bundleClone(
  _path: string,
  _options: { name?: string; into?: string; intent?: PublishIntent } = {},
): Promise<BundleCloned> {
  throw new Error('not built')
}
