import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { pause } from '../../../../base/pause.ts'
import { renameOver } from '../../../../base/replace-file.ts'
import { fileStamp } from '../../files/saved-here.ts'
import { keepAlso, moveInto, tmpIn } from '../../files/scratch.ts'

export type Write = { from: string; to: string }

/**
 * Moves scratch files, which the disk holds, to their places in the project: all of them or, when somebody wrote to one of
 * the places since `stamps` were taken, none. What has no stamp was no file.
 */
export async function putInPlace(
  root: string,
  writes: readonly Write[],
  stamps: ReadonlyMap<string, string>,
  scratch: string[],
): Promise<void> {
  const done: { place: string; was: string | undefined; stamp: string }[] = []
  try {
    for (const { from, to } of writes) {
      await pause()
      const place = join(root, to)
      const seen = stamps.get(to) ?? 'none'
      const was = seen === 'none' ? undefined : tmpIn(root, 'replaced')
      if (was) {
        scratch.push(was)
        keepAlso(place, was)
      }
      if (fileStamp(place) !== seen) throw new Error(`${to} was edited here since the merge; the clash waits`)
      moveInto(from, place, false)
      done.push({ place, was, stamp: fileStamp(place) })
    }
  } catch (error) {
    // What somebody wrote since then stays.
    for (const { place, was } of done.filter(({ place, stamp }) => fileStamp(place) === stamp))
      if (was) renameOver(was, place)
      else rmSync(place, { force: true })
    throw error
  }
}
