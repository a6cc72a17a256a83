import { inSteps } from '../../base/pause.ts'
import { shellWord } from '../../base/shell-word.ts'
import { ignoreTest, locksFor } from '../rules/never-share-rules.ts'
import { neverSharedByName } from './is-never-shared.ts'
import { filesByFolder } from './local-walk.ts'
import { neverShareLines } from './never-share-list.ts'
import { noteOpened } from './opened-by-others.ts'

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

/** Holds what the list kept out with these rules and lets through now. Answers what is held since. */
async function holdOpened(root: string, before: readonly string[]): Promise<string[]> {
  const now = neverShareLines(root) ?? []
  const isOpened =
    before.some(rule => !rule.startsWith('!') && !now.includes(rule)) ||
    now.some(rule => rule.startsWith('!') && !before.includes(rule))
  if (!isOpened) return []
  const keptOut = ignoreTest(before, { locked: locksFor(before) })
  const keepsOut = neverSharedByName(root)
  const opened: string[] = []
  const skip = (path: string, isFolder: boolean) => {
    if (keepsOut(path, isFolder)) return true
    if (keptOut(path, isFolder)) opened.push(isFolder ? `${path}/` : path)
    return keptOut(path, isFolder)
  }
  await inSteps(filesByFolder(root, '', skip), () => {})
  if (opened.length > 0) noteOpened(root, opened)
  return opened
}
