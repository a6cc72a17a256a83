import { setTimeout as wait } from 'node:timers/promises'
import type { Window } from '../desktop/desktop.ts'

/** Long enough for the operating system to have put the window before all others. */
const ON_TOP_MS = 120

/** Brings a window before all others, also where the operating system lets no program take the focus. */
export async function forceForeground(window: Window): Promise<void> {
  try {
    if (window.is.minimised) window.act('restore')
    window.onTop(true)
    for (const act of ['show', 'focus', 'raise'] as const) window.act(act)
    await wait(ON_TOP_MS)
    if (window.is.there) window.onTop(false)
  } catch {}
}
