import type { Region } from './regions.ts'

/** What a project is to get when it is first published. */
export type PublishIntent = { team?: string; publicLink?: boolean; region?: Region }

export const REGION_FIXED = 'region_fixed'

/** The branch that a share link shows. */
export const DEFAULT_BRANCH_NAME = 'main'

/** The valid fields of an intent, or null when none is valid. */
export function cleanIntent(_value: unknown): PublishIntent | null {
  throw new Error('not built yet')
}

export function regionFixedWords(_name: string, _region: Region): string {
  throw new Error('not built yet')
}
