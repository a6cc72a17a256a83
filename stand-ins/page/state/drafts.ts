import { kept } from './kept.ts'
import { project } from './place.ts'

/** What people began to write. */
const drafts = kept<Record<string, string>>('drafts', {})

const keyOf = (of: string, at = project.value) => `${of} ${at}`

/** What was begun of the next save's message, or of the talk about something, in a project: the open one. */
export function draft(of: string, at?: string): string {
  return drafts.value[keyOf(of, at)] ?? ''
}

export function writeDraft(of: string, text: string, at?: string): void {
  const { [keyOf(of, at)]: _, ...others } = drafts.peek()
  drafts.value = text === '' ? others : { ...others, [keyOf(of, at)]: text }
}

/** The project's folder was moved. */
export function moveDrafts(from: string, to: string): void {
  const moved = (key: string) => (key.endsWith(` ${from}`) ? key.slice(0, -from.length) + to : key)
  drafts.value = Object.fromEntries(Object.entries(drafts.peek()).map(([key, text]) => [moved(key), text]))
}
