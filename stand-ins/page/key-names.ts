import { shortcutKey } from '../../src/base/shortcut-key.ts'
import { frame } from './bridge.ts'

const onMac = frame?.platform === 'darwin'

/** How a key is written on this system: "Ctrl K", "⌘K". */
export const keyName = (key: string, withShift = false): string => keysName(['Ctrl', withShift && 'Shift', key])

const MARKS: Record<string, string> = { Alt: '⌥', Shift: '⇧', Ctrl: '⌘' }

/** The same of keys that are held together, as in "Ctrl", "Shift" and "1". */
export function keysName(keys: readonly (string | false)[]): string {
  const all = keys.filter(key => key !== false)
  if (!onMac) return all.join(' ')
  const marks = Object.keys(MARKS).filter(key => all.includes(key))
  return [...marks.map(key => MARKS[key]), ...all.filter(key => !MARKS[key])].join('')
}

/** What was pressed, as in "Ctrl Shift S", "ArrowLeft", "t". On macOS, Command stands for Ctrl. */
export function pressed(event: KeyboardEvent): string {
  const isCommand = onMac ? event.metaKey : event.ctrlKey
  // French keyboards write digits with Shift alone.
  const digit = event.shiftKey ? undefined : /^Digit(.)$/.exec(event.code)?.[1]
  const written = digit ?? shortcutKey(event)
  const key = written.length === 1 ? written.toLowerCase() : written
  return `${isCommand ? 'Ctrl ' : ''}${isCommand && event.shiftKey ? 'Shift ' : ''}${key}`
}

/** Single letters and arrows rest where one types, or moves something else with them. */
export function isTaken(event: KeyboardEvent): boolean {
  const target = event.target as HTMLElement
  if (event.altKey || target.closest('dialog, [role=menu]')) return true
  if (target.closest('.track')) return false
  // One of a few is chosen with the arrows alone.
  if (target.matches('[type=radio]')) return event.key.startsWith('Arrow') || event.key === ' '
  return target.matches('textarea, input:not([type=checkbox]), video')
}
