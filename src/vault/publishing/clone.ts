import type { WeighedSubproject } from '../downloads/download-check.ts'

export type CloneOptions = {
  folderName?: string
  /** What the link named: an address or a repository id. */
  address?: string
  repository?: string
  /** Keep only these. */
  keep?: { path: string; dir: boolean }[]
  /** A view file to follow. */
  view?: string
  take?: 'all'
  force?: boolean
}

export type Cloned =
  | {
      ok: true
      path: string
      accessOnly?: true
      toGet?: number | null
      limited?: { bytes: number; limit: number }
      subprojects?: WeighedSubproject[]
      note?: string
      lane?: 'clone'
    }
  | {
      ok: false
      error: string
      code?: string
      bytes?: number
      free?: number | null
      subprojects?: WeighedSubproject[]
      aside?: { path: string; bytes: number }
    }

/** Brings a repository of the vault into a new folder and registers it as a project. */
export function cloneFromVault(_address: string, _parent: string, _options?: CloneOptions): Promise<Cloned> {
  throw new Error('not built yet')
}
