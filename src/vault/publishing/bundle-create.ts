import type { BundleBranch } from '../rules/bundle-file.ts'

export type BundleOptions = {
  /** The bundle's file; in parts, the files `<out>.1`, `<out>.2` and so on. */
  out: string
  /** The names of the branches to carry; all of them when absent. */
  branches?: string[]
  /** The save number from which history is carried. */
  since?: number
  /** The size of each part in bytes. */
  split?: number
  onLine?: (line: string) => void
}

export type BundleCreated =
  | { ok: true; files: string[]; bytes: number; saves: number; branches: BundleMade[]; history: 'full' }
  | { ok: false; error: string }

export type BundleMade = Pick<BundleBranch, 'name' | 'head' | 'saves'>

/** Takes a hosted project out of the vault with its whole history, as one file or in parts. */
export async function bundleCreate(_root: string, _options: BundleOptions): Promise<BundleCreated> {
  throw new Error('not built')
}
