import { accessSync, constants } from 'node:fs'
import { join } from 'node:path'
import { foldersAbove, lstatAt } from '../../../base/files-and-folders.ts'
import { hasDot } from '../vault-paths.ts'
import { kelmRows } from './output-lines.ts'

/**
 * A file or folder that no save can hold: the system lets nobody read it, its name is no text or
 * one that some system takes for a folder which no save may bring, it is a link, a project of its own,
 * or lies in a folder that another project fills. Whoever removes the folder around it removes the only one there is.
 */
export type Unsavable = { path: string; why: 'unreadable' | 'name' | 'link' | 'project' | 'filled' }

/** What the engine prints of them where its output is for people. */
const PRINTED: [string, Unsavable['why']][] = [
  ["left as it was, since it can't be read: ", 'unreadable'],
  ['left out, since no save can hold its name: ', 'name'],
  ['left out, since it is a link: ', 'link'],
  ['left out, since it is a project of its own: ', 'project'],
  ['left out, since another project fills its folder: ', 'filled'],
]

const WORDS: Record<Unsavable['why'], string> = {
  unreadable: "it can't be read",
  name: 'no save can hold its name',
  link: 'it is a link',
  project: 'it is a project of its own, as its .quarn or .velloran.json says',
  filled: 'another project fills its folder, so change it there',
}

/** Those that a run of the engine names, whichever way it prints. */
export function unsavableIn(out: string): Unsavable[] {
  const printed = out.split('\n').flatMap(line => {
    const begun = PRINTED.find(([words]) => line.startsWith(words))
    return begun ? [{ path: line.slice(begun[0].length).trimEnd(), why: begun[1] }] : []
  })
  return [...kelmRows<Unsavable>(out, 'fileUnsavable'), ...printed]
}

/** Looks at one path of a copy itself. */
export function unsavableAt(root: string, path: string): Unsavable | undefined {
  const project = [...foldersAbove(path), path].find(folder => folder !== '' && hasDot(join(root, folder)))
  if (project) return { path: project, why: 'project' }
  const found = lstatAt(join(root, path))
  if (found?.isSymbolicLink()) return { path, why: 'link' }
  if (path.includes('\uFFFD')) return { path, why: 'name' }
  try {
    if (found) accessSync(join(root, path), constants.R_OK)
    return undefined
  } catch {
    return { path, why: 'unreadable' }
  }
}

export function unsavableWhy({ why }: Unsavable): string {
  return WORDS[why]
}
