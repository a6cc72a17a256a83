import { shellWord } from '../../base/shell-word.ts'
import { holdOpened } from './hold-opened.ts'

/**
 * After saves have come: what their never-share list lets through, and the one before did not, stays home
 * until its own person shares it. Whose list it is does not count: whoever makes a save writes any name into it.
 */
export async function keepClosed(root: string, before: readonly string[] | null): Promise<void> {
  const opened = before ? await holdOpened(root, before) : []
  if (opened.length === 0) return
  const [first] = opened
  const more = opened.length > 1 ? ` and ${opened.length - 1} more` : ''
  console.warn(
    `[never-share] ${root}: saves that came let ${first}${more} through the never-share list; yours stays out of saves until you save it by name: quarn commit ${shellWord(first!)}`,
  )
}
