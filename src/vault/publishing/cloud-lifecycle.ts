import type { PublishIntent } from '../cloud/publish-intent.ts'
import type { Region } from '../cloud/regions.ts'

export type Deleted = { ok: true; restoreUntil?: number } | { ok: false; error: string; code?: string }

export type Restored =
  | { ok: true; publicLink: true; url: string }
  | { ok: true; publicLink: false; error?: string }
  | { ok: false; error: string; code?: string }

export type Disconnected =
  | { ok: true; wasPublished: boolean; cloudDeleted: boolean }
  | { ok: false; error: string; wasPublished: false; cloudDeleted: false }

export type Republished =
  | {
      ok: true
      url: string
      files?: number
      bytes?: number
      partial?: true
      previousId: string | null
      archivedHistory: string | null
      publicLink: boolean
      note?: string
      region?: Region
    }
  | {
      ok: false
      error: string
      code?: string
      previousId?: string | null
      archivedHistory?: string | null
    }

/** Deletes a project's cloud copy; the vault can bring it back for a time, and the copy here stays. */
export function deleteFromVault(_folder: string): Promise<Deleted> {
  throw new Error('not built yet')
}

/** Brings a deleted cloud copy back with its history, and its link when it had one. */
export function restoreFromVault(_folder: string): Promise<Restored> {
  throw new Error('not built yet')
}

/** Keeps a project here as a local one and forgets its cloud copy. */
export function disconnectFromCloud(_folder: string): Promise<Disconnected> {
  throw new Error('not built yet')
}

/** Sets a project's history aside and publishes its files as a new cloud copy. */
export function republishFresh(_folder: string, _options?: PublishIntent & { fresh?: boolean }): Promise<Republished> {
  throw new Error('not built yet')
}
