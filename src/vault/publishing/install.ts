import type { WeighedSubproject } from '../downloads/download-check.ts'

export type InstallOptions = {
  /** Make another copy of a project that is here already. */
  further?: boolean
  branch?: string
  /** Start at this save: its number or id. */
  at?: string
  take?: 'all'
  yes?: boolean
}

export type Installed =
  | {
      ok: true
      path: string
      accessOnly?: true
      toGet?: number | null
      note?: string
      further?: true
      branch?: string | null
    }
  | {
      ok: false
      error: string
      code?: string
      bytes?: number
      limit?: number | null
      free?: number | null
      subprojects?: WeighedSubproject[]
    }

/** Brings a cloud project of the account here by its name. */
export function installFromVault(_name: string, _parent?: string, _options?: InstallOptions): Promise<Installed> {
  throw new Error('not built yet')
}
