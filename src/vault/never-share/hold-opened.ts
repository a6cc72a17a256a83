import { inSteps } from '../../base/pause.ts'
import { ignoreTest, locksFor } from '../rules/never-share-rules.ts'
import { neverSharedByName } from './is-never-shared.ts'
import { filesByFolder } from './local-walk.ts'
import { neverShareLines } from './never-share-list.ts'
import { noteOpened } from './opened-by-others.ts'

/** Holds what the list kept out with these rules and lets through now. Answers what is held since. */
export async function holdOpened(root: string, before: readonly string[]): Promise<string[]> {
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
