/*
 * Draws a named path as an svg hidden from screen readers, so an icon-only button needs its own
 * label.
 */
import { drawings } from '../icons/drawings.ts'

export type IconName = keyof typeof drawings

export function Icon({ name }: { name: IconName }) {
  return (
    <svg class="i" viewBox="0 0 24 24" aria-hidden="true">
      <path d={drawings[name]} />
    </svg>
  )
}
