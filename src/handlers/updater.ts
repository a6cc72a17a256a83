import { updatedFrom } from '../app/reset-after-update.ts'
import { type SelfUpdate, updaterEvent } from '../app/self-update.ts'
import type { HandlersOf } from '../channels/table.ts'
import type { updaterChannels } from '../channels/updater.ts'
import type { Facts } from '../desktop/desktop.ts'

export const updaterHandlers = ({ version, packaged }: Facts, { checkNow, applyNow }: SelfUpdate) =>
  ({
    currentVersion: () => version,
    isDev: () => !packaged,
    justUpdated: () => (updatedFrom() === null ? null : { from: updatedFrom(), to: version }),
    checkNow,
    applyNow,
    onEvent: updaterEvent.on,
  }) satisfies HandlersOf<typeof updaterChannels>
