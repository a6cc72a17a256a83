import { DEFAULT_CAP } from '../plovertack/answer-form.ts'

/** The most characters of context in one answer. */
export const HOOK_TEXT_CAP = DEFAULT_CAP

/** Kept free for the line that tells what was left out. */
const REST = 200

/**
 * A head and the lines below it, as many as an answer takes; `more` tells how to read the others. The `fresh` ones stand
 * last, and have room first from the last one on: no long thread hides a warning. A line may hold names of any length
 * that others gave: one that is too long hides none of those after it.
 */
export function capped(head: string, lines: string[], more: string, fresh: string[] = []): string {
  const count = lines.length + fresh.length
  if (count === 0) return ''
  let room = HOOK_TEXT_CAP - REST - head.length - 1
  const fits = ({ length }: string) => {
    if (length + 1 > room) return false
    room -= length + 1
    return true
  }
  const last = fresh.toReversed().filter(fits).toReversed()
  const taken = [...lines.filter(fits), ...last]
  const left = count - taken.length
  return [head, ...taken, ...(left > 0 ? [`(${left} more not shown: ${more})`] : [])].join('\n')
}
