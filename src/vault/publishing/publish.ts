import type { PublishIntent } from '../cloud/publish-intent.ts'
import type { Region } from '../cloud/regions.ts'

export type Published = { ok: true; region?: Region } | { ok: false; error: string; code?: string }

export type Hosted =
  | {
      ok: true
      url: string
      files?: number
      bytes?: number
      partial?: true
      publicLink: boolean
      note?: string
      region?: Region
    }
  | { ok: false; error: string; code?: string }

/** Sends a project to the vault, making its cloud copy when it has none. */
export function publishToVault(_folder: string, _intent?: PublishIntent): Promise<Published> {
  throw new Error('not built yet')
}

/** Publishes a project and waits until its share link serves the newest save. */
export function publishToHosted(_folder: string, _intent?: PublishIntent): Promise<Hosted> {
  throw new Error('not built yet')
}
