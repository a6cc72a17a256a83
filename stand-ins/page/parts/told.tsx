import { signal } from '@preact/signals'
import { Icon } from './icon.tsx'

/** What was just done, where the list does not show it by itself. */
const words = signal<string | undefined>()

export function tell(text: string): void {
  words.value = text
}

export function Told() {
  if (!words.value) return null
  return (
    <div class="note" role="status">
      <Icon name="done" />
      <span class="grow">{words.value}</span>
      <button type="button" class="bare" aria-label="Close" onClick={() => (words.value = undefined)}>
        <Icon name="close" />
      </button>
    </div>
  )
}
