import { signal } from '@preact/signals'
import { project } from './place.ts'

const KEPT = 'drafts'

/** What people began to write. It is kept, since the page is loaded anew whenever the window was closed. */
const drafts = signal<Record<string, string>>(JSON.parse(localStorage.getItem(KEPT) ?? '{}'))

const keyOf = (of: string, at = project.value) => `${of} ${at}`

/** What was begun of the next save's message, or of the talk about something, in a project: the open one. */
export function draft(of: string, at?: string): string {
  return drafts.value[keyOf(of, at)] ?? ''
}

export function writeDraft(of: string, text: string, at?: string): void {
  const { [keyOf(of, at)]: _, ...others } = drafts.peek()
  drafts.value = text === '' ? others : { ...others, [keyOf(of, at)]: text }
  localStorage.setItem(KEPT, JSON.stringify(drafts.value))
}
