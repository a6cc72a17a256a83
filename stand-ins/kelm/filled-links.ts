import { fact, setFact } from '../store/database.ts'
import { EMPTY_LIST, type FileEntry, fileAt, folderAt } from '../store/file-lists.ts'
import { type Link, needSave } from '../store/saves.ts'
import type { Copy } from './copy.ts'

/**
 * What lies in a link's folder now: the save that filled it, and which of its folders, as far as the copy's view of then
 * took it in (no text for all of it); or that it is locked. Away is what left the folder with the link, as at the switch to
 * a branch without it. Of the saves in `left`, files lie in the folder that a narrower view left there.
 */
export type Filled = Pick<Link, 'project' | 'source' | 'pin'> & {
  save?: string
  view?: string
  left?: string[]
  locked?: true
  away?: true
}

export function filledLinks(copy: Copy): Record<string, Filled> {
  return JSON.parse(fact(copy.store, 'filled-links') ?? '{}') as Record<string, Filled>
}

export function listOf(copy: Copy, filled: Filled | undefined): string {
  if (filled?.save === undefined || filled.away) return EMPTY_LIST
  return folderAt(copy.store, needSave(copy.store, filled.save).files, filled.source)?.list ?? EMPTY_LIST
}

export function keepFilled(copy: Copy, path: string, filled: Filled | undefined): void {
  const all = filledLinks(copy)
  if (filled) all[path] = filled
  else delete all[path]
  setFact(copy.store, 'filled-links', JSON.stringify(all))
}

/** Whether a project that fills a folder here, or did, has such a file, or had it when it filled the folder. */
export function wasBrought(copy: Copy, name: string, hash: string): boolean {
  return Object.values(filledLinks(copy)).some(({ away: _, ...filled }) =>
    [filled.save, ...(filled.left ?? [])].some(save => {
      const list = save === undefined ? EMPTY_LIST : listOf(copy, { ...filled, save })
      return fileAt(copy.store, list, name)?.hash === hash
    }),
  )
}

/**
 * Which files other projects brought into their folders, as long as nobody changed them: they give way where this project has
 * the folder itself in another save.
 */
export function broughtFiles(copy: Copy): (path: string, hash: string | undefined) => FileEntry | undefined {
  const lists = Object.entries(filledLinks(copy)).map(
    ([folder, filled]) => [`${folder}/`, listOf(copy, filled)] as const,
  )
  return (path, hash) => {
    const [folder = '', list] = lists.find(([folder]) => path.startsWith(folder)) ?? []
    const file = list === undefined ? undefined : fileAt(copy.store, list, path.slice(folder.length))
    return file?.hash === hash ? file : undefined
  }
}
