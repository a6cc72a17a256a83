import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { fileSha256, sameBytes } from '../../../../base/file-sha256.ts'
import { asFields } from '../../../../base/json-of.ts'
import { savedPlace } from '../../../../base/stored-path.ts'
import { noteForTurn, notesLeft } from '../../../turns/left-behind.ts'
import { fileStamp } from '../../files/put-in-place.ts'
import { type ClashFile, waitingMerge } from './waiting-merge.ts'

/** The copies of its sides that the engine laid beside a clashing file. One with another text is somebody's own. */
export function sidecarsOf(root: string, { path, here, other, base }: ClashFile): Sidecar[] {
  const sides = { [`${path}~mine`]: here, [`${path}~theirs`]: other, [`${path}~base`]: base }
  return Object.entries(sides).flatMap(([beside, side]) => {
    const stamp = fileStamp(join(root, beside))
    return side !== null && sameBytes(join(root, beside), side) ? [{ path: beside, stamp }] : []
  })
}

/** A file that the engine laid beside a clashing one, and how it looked when its text was last compared. */
export type Sidecar = { path: string; stamp: string }

const SIDECARS = 'sidecars'

/** Notes them before the merge ends, after which they are files like any other to a save. */
export function noteSidecars(root: string, sidecars: readonly Sidecar[]): void {
  const texts = sidecars.map(({ path }) => [path, fileSha256(join(root, path))])
  if (texts.length > 0) noteForTurn(root, SIDECARS, Object.fromEntries(texts))
}

/** Removes those of a merge that is over, where somebody was killed before they could. */
export async function removeLeftSidecars(root: string): Promise<void> {
  for (const { what, end } of notesLeft(root, SIDECARS)) {
    // One whose files are settled only lacks its save.
    for (const [path, text] of (await waitingMerge(root)) ? [] : Object.entries(asFields(what))) {
      const file = savedPlace(root, path)
      const stamp = fileStamp(file)
      if (text === fileSha256(file)) removeSidecars(root, [{ path, stamp }])
    }
    end()
  }
}

/** Removes those that nobody has written to since. */
export function removeSidecars(root: string, sidecars: readonly Sidecar[]): void {
  for (const { path, stamp } of sidecars)
    if (fileStamp(join(root, path)) === stamp) rmSync(join(root, path), { force: true })
}
