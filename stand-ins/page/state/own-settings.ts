import { signal } from '@preact/signals'
import { velloran } from '../bridge.ts'

export type Look = 'auto' | 'light' | 'dark'
export type Taking = 'snip' | 'screenshot' | 'colors'
/** The keys for each way to take something from the screen, whichever program is in front; null where there are none. */
export type ScreenKeys = Record<Taking, string[] | null>

type OwnSettings = {
  look?: Look
  zoom?: number
  keys?: ScreenKeys
  /** New pictures of the screen take the place of the oldest, once there are too many. */
  oldestGo?: true
}

/** What the page keeps for this person; undefined until it is read. Velloran holds it for the page, and doesn't look. */
export const ownSettings = signal<OwnSettings | undefined>()

export async function readOwnSettings(): Promise<void> {
  ownSettings.value = JSON.parse((await velloran.storeRead('settings')) ?? '{}') as OwnSettings
}

export async function keepOwnSettings(changed: OwnSettings): Promise<void> {
  ownSettings.value = { ...ownSettings.peek(), ...changed }
  await velloran.storeWrite('settings', JSON.stringify(ownSettings.value))
}
