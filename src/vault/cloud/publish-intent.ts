import { asFields } from '../../base/json-of.ts'
import { isRegion, type Region } from './regions.ts'

/** What a project is to get when it is first published. */
export type PublishIntent = {
  team?: string | undefined
  /** Anyone with its link may open it. */
  publicLink?: boolean | undefined
  region?: Region | undefined
}

/** The branch that a share link shows. */
export const DEFAULT_BRANCH_NAME = 'main'

/** The valid fields of an intent, or null when none is valid. */
export function cleanIntent(value: unknown): PublishIntent | null {
  const { team, publicLink, region } = asFields(value)
  const intent: PublishIntent = {
    ...(typeof team === 'string' && /^[A-Za-z0-9_-]{1,128}$/.test(team) ? { team } : {}),
    ...(typeof publicLink === 'boolean' ? { publicLink } : {}),
    ...(isRegion(region) ? { region } : {}),
  }
  return Object.keys(intent).length === 0 ? null : intent
}
