import { HOOK_TEXT_CAP } from './hook-talk.ts'

/** Kept free for the line that tells what was left out. */
const REST = 200

/**
 * A head and the lines below it, as many as an answer takes; `more` tells how to read the others. A line may hold names
 * of any length that others gave: one that is too long hides none of those after it.
 */
export function capped(head: string, lines: string[], more: string): string {
  if (lines.length === 0) return ''
  let length = head.length + 1
  const taken: string[] = []
  for (const line of lines) {
    if (length + line.length + 1 > HOOK_TEXT_CAP - REST) continue
    length += line.length + 1
    taken.push(line)
  }
  const left = lines.length - taken.length
  return [head, ...taken, ...(left > 0 ? [`(${left} more not shown: ${more})`] : [])].join('\n')
}
