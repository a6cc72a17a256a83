import { signal } from '@preact/signals'

/** What a screen reader reads out next: each as soon as it is added. */
export const aloud = signal<string[]>([])
const ALOUD_MS = 3000
let silence: ReturnType<typeof setTimeout> | undefined

/** Tells those who hear the page what others see happen in it. */
export function sayAloud(text: string): void {
  clearTimeout(silence)
  aloud.value = [...aloud.peek(), text]
  // Nobody is to come across it later.
  silence = setTimeout(() => (aloud.value = []), ALOUD_MS)
}
