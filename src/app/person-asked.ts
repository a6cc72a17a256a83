import { isRecent } from '../base/recent.ts'
import { shortcutPressedAt } from './global-shortcuts.ts'

const touchedAt = new Map<number, number>()

/** Called when the person presses a mouse button or a key in a page. */
export function noteTouched(page: number): void {
  touchedAt.set(page, Date.now())
}

/** Whether a page asks for what the person wants: they just touched it, or pressed one of the keys that work everywhere. */
export function personAsked(page: number, withinMs: number): boolean {
  return isRecent(touchedAt.get(page) ?? 0, withinMs) || isRecent(shortcutPressedAt(), withinMs)
}
