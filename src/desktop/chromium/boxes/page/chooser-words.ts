import type { Choice } from '../../../desktop.ts'
import type { Entry } from '../folder-listing.ts'

/** Whether a file is of the kind that is looked for; "*" stands for all. */
export function fits(name: string, endings: string[] | undefined): boolean {
  if (!endings || endings.includes('*')) return true
  return endings.some(ending => name.toLowerCase().endsWith(`.${ending.toLowerCase()}`))
}

/** What the button does that ends the choosing. */
export function labelOf({ button, what }: Choice, chosen: Entry[]): string {
  if (what === 'file' && chosen.some(entry => entry.folder)) return 'Open'
  return button ?? { file: 'Choose', folder: 'Choose this folder', save: 'Save' }[what]
}

/** Says what is about to be chosen. */
export function hint({ what }: Choice, chosen: Entry[], here: string): string {
  if (chosen.length > 1) return `${chosen.length} files`
  if (chosen.length === 1) return chosen[0]!.name
  return what === 'folder' ? here : ''
}

const day = new Intl.DateTimeFormat('en-GB', { dateStyle: 'medium' })
const minute = new Intl.DateTimeFormat('en-GB', { timeStyle: 'short' })

export function timeText(changed: number): string {
  const at = new Date(changed)
  return at.toDateString() === new Date().toDateString() ? minute.format(at) : day.format(at)
}
