import type { PublishIntent } from '../cloud/publish-intent.ts'
import type { Region } from '../cloud/regions.ts'

export type Placement = {
  team: string
  publicLink: boolean
  chosen: boolean
  choose?: string[]
  region?: Region
}

/** The placement that a project not yet published is to get, in words for the person. */
export function placementNames(_folder: string): Promise<Placement | null> {
  throw new Error('not built yet')
}

/** Keeps, or with null forgets, what a project is to get when it is published. */
export function setHome(
  _folder: string,
  _intent: unknown,
): { ok: true; home: PublishIntent | null } | { ok: false; error: string } {
  throw new Error('not built yet')
}
