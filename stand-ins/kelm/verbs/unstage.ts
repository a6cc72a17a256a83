import { atomically, sql } from '../../store/database.ts'
import { liftClash } from '../clashes.ts'
import { namedPaths } from '../named-paths.ts'
import type { Run } from '../run.ts'
import { changeCopy } from '../with-copy.ts'

/**
 * Takes paths out of the next save; nothing on disk is touched. What a merge staged goes only by name, since a save
 * without it would undo the other side's work.
 */
export async function unstage(run: Run): Promise<void> {
  await changeCopy(run, copy => {
    const paths = namedPaths(run, copy)
    const one = sql(copy.store, 'delete from staged where path = ? or (path >= ? and path < ?)')
    atomically(copy.store, () => {
      for (const path of paths) {
        if (path === '') sql(copy.store, 'delete from staged where merged = 0').run()
        else {
          one.run(path, `${path}/`, `${path}0`)
          liftClash(copy.store, path)
        }
      }
    })
  })
}
