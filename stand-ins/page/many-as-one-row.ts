import type { ChangedFile } from './bridge.ts'
import { folderOf } from './paths.ts'

export type Group = { folder: string; change: string; files: ChangedFile[]; isLarge: boolean }

/** More equal changes than this are one row. Of files that are gone there is less to see. */
const MOST = 100
const MOST_GONE = 20

/** Files with the same change by their folder; very many by the one that holds all of them, with the folders in it. */
export function byFolder(files: readonly ChangedFile[]): Group[] {
  const counts = new Map<string, number>()
  const countIn = (folder: string, change: string) => counts.get(`${folder}\n${change}`) ?? 0
  for (const { rel, change } of files) {
    for (const folder of foldersAround(rel)) counts.set(`${folder}\n${change}`, countIn(folder, change) + 1)
  }
  const groups = new Map<string, Group>()
  for (const file of files) {
    const { rel, change } = file
    const most = change === 'D' ? MOST_GONE : MOST
    const around = foldersAround(rel)
    const many = around.map(folder => countIn(folder, change)).find(count => count > most)
    const folder = around.findLast(one => countIn(one, change) === many) ?? folderOf(rel)
    const group = groups.get(`${folder}\n${change}`) ?? { folder, change, files: [], isLarge: false }
    group.files.push(file)
    group.isLarge = group.files.length > most
    groups.set(`${folder}\n${change}`, group)
  }
  return [...groups.values()]
}

/** "a" and "a/b" of "a/b/c.txt" */
function foldersAround(path: string): string[] {
  const names = path.split('/').slice(0, -1)
  return names.map((_, at) => names.slice(0, at + 1).join('/'))
}
