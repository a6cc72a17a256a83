import { signal } from '@preact/signals'
import { velloran } from '../bridge.ts'

/** What Velloran said last about newer versions of itself. */
export const said = signal<string | undefined>()
/** The version that is here and waits for a restart, whatever later checks come to. */
export const waiting = signal<{ version: string; triedBefore: boolean } | undefined>()

/** Each is told once, and again to a page that was loaded since. */
export function hearVersions(): void {
  velloran.updater.onEvent(({ kind, payload }) => {
    said.value = kind
    if (kind === 'downloaded') waiting.value = payload as typeof waiting.value
  })
}
