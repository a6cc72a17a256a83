import type { Store } from './database.ts'
import { fileAt, folderAt } from './file-lists.ts'
import { firstFree, makerOf } from './keep-side-by-side.ts'
import { fileAndFolder } from './merge-lists.ts'
import type { Merge } from './merge-saves.ts'

/**
 * Where one side has a file and the other a folder of the same name, the pushed one gets a free name beside it: a push
 * that was accepted can no longer be refused.
 */
export function makeRoom(store: Store, { mine, theirs, merged }: Merge): void {
  const { edits } = merged
  const isTaken = (path: string) => {
    const isEdited = [...edits.keys()].some(edited => edited === path || edited.startsWith(`${path}/`))
    return isEdited || fileAt(store, mine.files, path) !== undefined || folderAt(store, mine.files, path) !== undefined
  }
  for (let path = merged.blocked; path !== undefined; path = fileAndFolder(store, mine.files, merged)) {
    const inTheWay = path
    const free = firstFree(path, `~${makerOf(theirs).by}`, isTaken)
    const isMoved = (at: string) => at === inTheWay || at.startsWith(`${inTheWay}/`)
    const pushed = [...edits, ...merged.clashes.map(clash => [clash.path, clash.theirs] as const)]
    for (const [at, file] of pushed) {
      if (!file || !isMoved(at)) continue
      edits.delete(at)
      edits.set(free + at.slice(path.length), file)
    }
    merged.clashes = merged.clashes.filter(clash => !clash.theirs || !isMoved(clash.path))
  }
  merged.blocked = undefined
}
