import type { Signal } from '@preact/signals'

/** Narrows the list below it to the names that hold some words. */
export function Filter({ words }: { words: Signal<string> }) {
  return (
    <input
      type="search"
      placeholder="Filter"
      aria-label="Filter"
      value={words.value}
      onInput={event => (words.value = event.currentTarget.value)}
      // Escape empties the field first, and only then leads out.
      onKeyDown={event => event.key === 'Escape' && words.value !== '' && event.stopPropagation()}
    />
  )
}
