import { signal } from '@preact/signals'
import { nameOf } from '../paths.ts'
import { listed } from '../people-names.ts'
import { sayAloud } from '../read-aloud.ts'

/** What was just done, where the lists do not show it by themselves. It goes when the person does something else. */
export const told = signal<string | undefined>()

export function tell(text: string): void {
  told.value = text
  sayAloud(text)
}

/** Where files of the person's went that were in the way of those that came; nothing when none were. */
export function asideTold(answer: object): string {
  const { files, folder } = ('setAside' in answer && (answer.setAside as SetAside)) || { files: [], folder: '' }
  return files.length > 0 ? `What you had here lies in ${folder} now: ${listed(files.map(nameOf), 'files')}.` : ''
}

type SetAside = { files: string[]; folder: string } | undefined
