import type { BundleBranch } from '../rules/bundle-file.ts'

export type BundleVerified =
  | {
      ok: true
      project: string
      branches: BundleBranch[]
      saves: number
      entries: number
      bytes: number
      parts: number
      since: number | null
      history: string
    }
  | { ok: false; error: string; bad?: string[] }

/** Reads a bundle through and checks every entry against its manifest. */
export async function bundleVerify(_path: string): Promise<BundleVerified> {
  throw new Error('not built')
}

/** A bundle's project and branches, from its manifest alone. */
export async function bundleListHeads(
  _path: string,
): Promise<{ ok: true; project: string; branches: BundleBranch[] } | { ok: false; error: string }> {
  throw new Error('not built')
}
