import type { CopyView } from './bridge.ts'

/** Which of a project's folders the copy on this computer has. */
export function foldersHere(view: CopyView | undefined, folders: string[]): string[] {
  if (view?.mode === 'keep') return folders.filter(name => view.paths.includes(name))
  return folders.filter(name => !view?.paths.includes(name))
}

/** What the copy leaves out when it has these folders. Files and deeper folders have no switch, and stay as they are. */
export function leftOut(view: CopyView, folders: string[], here: string[]): string[] {
  const others = view.entries.filter(({ path, inView }) => !inView && !folders.includes(path))
  return [...others.map(({ path }) => path), ...folders.filter(name => !here.includes(name))]
}
