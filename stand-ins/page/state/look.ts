import { effect, signal } from '@preact/signals'
import { frame, velloran } from '../bridge.ts'
import { action } from './action.ts'

export type Look = 'auto' | 'light' | 'dark'

/** Light, dark, or as the system is. */
export const look = signal<Look>('auto')

/** What the page keeps for this person: Velloran holds it for the page, and doesn't read it. */
async function readLook(): Promise<void> {
  const text = await velloran.storeRead('settings')
  const kept = text ? (JSON.parse(text) as { look?: Look }).look : undefined
  if (kept) look.value = kept
}

export const setLook = action(async (next: Look) => {
  look.value = next
  await velloran.storeWrite('settings', JSON.stringify({ look: next }))
})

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
  void readLook().then(() =>
    effect(() => {
      document.documentElement.dataset.look = look.value
      tell()
    }),
  )
}
