import { signal } from '@preact/signals'
import { nameOf } from '../paths.ts'
import { listed } from '../people-names.ts'

/** What was just done, where the lists do not show it by themselves. It goes when the person does something else. */
export const told = signal<string | undefined>()

export function tell(text: string): void {
  told.value = text
  sayAloud(text)
}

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

/** Where files of the person's went that were in the way of those that came; nothing when none were. */
export function asideTold(answer: object): string {
  const { files, folder } = ('setAside' in answer && (answer.setAside as SetAside)) || { files: [], folder: '' }
  return files.length > 0 ? `What you had here lies in ${folder} now: ${listed(files.map(nameOf), 'files')}.` : ''
}

type SetAside = { files: string[]; folder: string } | undefined
