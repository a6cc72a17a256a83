import { computed, effect, signal } from '@preact/signals'
import { frame, velloran } from '../bridge.ts'
import { action } from './button-action.ts'
import { keepOwnSettings, type Look, ownSettings } from './own-settings.ts'

/** Light, dark, or as the system is. */
export const look = computed(() => ownSettings.value?.look ?? 'auto')

export const setLook = action((next: Look) => keepOwnSettings({ look: next }))

/** Dresses the page, and lets the first frames of the next start wear the same colours. */
export function followLook(): void {
  const isDark = matchMedia('(prefers-color-scheme: dark)')
  const tell = () => {
    const theme = look.value === 'auto' ? (isDark.matches ? 'dark' : 'light') : look.value
    const colours = { light: { bg: '#e9eef2', ink: '#1c2831' }, dark: { bg: '#10161a', ink: '#e3eaee' } }[theme]
    frame.setBootLook({ theme, ...colours })
  }
  const kept = frame.bootLook?.theme
  if (kept === 'light' || kept === 'dark') document.documentElement.dataset.look = kept
  isDark.addEventListener('change', tell)
  effect(() => {
    if (!ownSettings.value) return
    document.documentElement.dataset.look = look.value
    tell()
  })
}

export const USUAL_ZOOM = 1.2
export const ZOOM_STEP = 0.1

/** Draws everything larger, or smaller. */
export async function zoomBy(step: number): Promise<void> {
  await velloran.zoomSet((await velloran.zoomGet()) + step)
}

/** Keeps how large everything is drawn, which Velloran forgets at each update of its own. */
export async function followZoom(): Promise<void> {
  const kept = ownSettings.peek()?.zoom
  if (kept !== undefined && (await velloran.updater.justUpdated())) await velloran.zoomSet(kept)
  velloran.onZoomChange(zoom => {
    if (zoom !== ownSettings.peek()?.zoom) void keepOwnSettings({ zoom }).catch(() => {})
  })
}

const query = matchMedia('(max-width: 620px)')

/** Whether list and stage are two steps, as there is no room for both. */
export const isNarrow = signal(query.matches)
query.addEventListener('change', () => (isNarrow.value = query.matches))
