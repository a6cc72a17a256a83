import { computed, signal } from '@preact/signals'
import { velloran } from '../bridge.ts'
import { keysName } from '../key-names.ts'
import { action } from './button-action.ts'
import { keepOwnSettings, ownSettings, type ScreenKeys, type Taking } from './own-settings.ts'

/** The usual ones take "Save as" and "Export" from all programs, and Send from this window. */
const OURS: ScreenKeys = {
  snip: ['Ctrl', 'Shift', '1'],
  screenshot: ['Ctrl', 'Shift', '2'],
  colors: ['Ctrl', 'Shift', '9'],
}

export const ownKeys = computed(() => ({ ...OURS, ...ownSettings.value?.keys }))

/** Only there can keys work everywhere. */
export const mayHaveKeys = navigator.userAgent.includes('Electron')

/** Whether Velloran has each of them, or another program does. */
export const held = signal<Record<string, boolean>>({})

export async function settleScreenKeys(): Promise<void> {
  if (!mayHaveKeys) return
  velloran.onShortcutStatus(now => (held.value = now))
  // Velloran forgets them at each update of its own, and takes the usual ones.
  await velloran.setSettings({ captureShortcuts: ownKeys.peek() }).catch(() => {})
  held.value = await velloran.getShortcutStatus()
}

export const setScreenKeys = action(async (changed: Partial<ScreenKeys>) => {
  const keys = { ...ownKeys.peek(), ...changed }
  await velloran.setSettings({ captureShortcuts: keys })
  await keepOwnSettings({ keys })
})

/** "Ctrl Shift 1", where that works. */
export function keysFor(way: Taking): string | undefined {
  const keys = ownKeys.value[way]
  return held.value[way] && keys ? keysName(keys) : undefined
}
