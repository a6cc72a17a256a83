/*
 * Lets the user set or give up the keys for each way of taking something from the screen. A click
 * makes one way the asked one, and the next key press on its button goes through `keysIn`; what
 * comes out is stored under that way. Escape, or leaving the button, ends the asking and changes
 * nothing.
 */
import { useState } from 'preact/hooks'
import { shortcutKey } from '../../../src/base/shortcut-key.ts'
import { keysName } from '../key-names.ts'
import { Refusal } from '../parts/notes.tsx'
import type { Taking } from '../state/own-settings.ts'
import { held, ownKeys, setScreenKeys } from '../state/screen-keys.ts'
import { Option } from './option.tsx'

/**
 * The first of each pair is the name under which `ownKeys`, `held` and `setScreenKeys` know the
 * way.
 */
const WAYS: [Taking, string][] = [
  ['snip', 'Part of the screen'],
  ['screenshot', 'The whole screen'],
  ['colors', 'A colour'],
]

/** The keys that take something from the screen while another program is in front. */
export function ScreenKeySettings() {
  const [asked, ask] = useState<Taking | undefined>()
  const hear = (way: Taking) => (event: KeyboardEvent) => {
    // Tab goes through, so that the keyboard can still leave the button, which ends the asking.
    if (asked !== way || event.key === 'Tab') return
    event.preventDefault()
    event.stopPropagation()
    if (event.key === 'Escape') return ask(undefined)
    const keys = keysIn(event)
    // A modifier alone, or a letter without one, leaves the button waiting for more.
    if (!keys) return
    ask(undefined)
    void setScreenKeys({ [way]: keys })
  }
  return (
    <section>
      <h2>Pictures of the screen</h2>
      <p class="soft">These keys work in every program while Velloran runs.</p>
      {WAYS.map(([way, title]) => {
        // Null stands for keys that were given up, as the second button stores it.
        const keys = ownKeys.value[way]
        const told = keys ? keysName(keys) : 'None'
        return (
          <Option
            key={way}
            title={title}
            about={keys !== null && held.value[way] === false && 'Another program has these keys.'}
          >
            <span class="row">
              <button
                type="button"
                aria-label={`${title}: ${told}. Change the keys`}
                onClick={() => ask(way)}
                onKeyDown={hear(way)}
                onBlur={() => ask(undefined)}
              >
                {asked === way ? 'Press the new keys' : told}
              </button>
              <button
                type="button"
                class="bare"
                aria-label={`Give up the keys for: ${title}`}
                disabled={keys === null}
                onClick={() => setScreenKeys({ [way]: null })}
              >
                Give up
              </button>
            </span>
          </Option>
        )
      })}
      <Refusal of={setScreenKeys} />
    </section>
  )
}

/** What was pressed, once it is more than Ctrl, Alt or Shift, and nothing that one types. */
function keysIn(event: KeyboardEvent): string[] | undefined {
  const { key, code, ctrlKey, metaKey, altKey, shiftKey } = event
  if (['Control', 'Shift', 'Alt', 'Meta'].includes(key)) return undefined
  // Shift alone is not enough: Shift and A give nothing, as that is typing, while a function key
  // counts even by itself.
  const isFree = ctrlKey || metaKey || altKey || /^F\d+$/.test(key)
  // With Shift, a digit's key writes another mark, and on a Mac with Alt each key does.
  const written = (altKey ? /^(?:Key|Digit)(.)$/ : /^Digit(.)$/).exec(code)?.[1] ?? shortcutKey(event)
  // Ctrl, Shift and the key of 1 may report “!” as the key, but the code Digit1 gives 1, so the
  // result is Ctrl, Shift, 1.
  const name = written.length === 1 ? written.toUpperCase() : written
  // The Meta key is recorded as Ctrl, and the order is fixed whichever was pressed first. This
  // `held` hides the imported one within the function.
  const held = [(ctrlKey || metaKey) && 'Ctrl', altKey && 'Alt', shiftKey && 'Shift'].filter(one => one !== false)
  return isFree ? [...held, name] : undefined
}
