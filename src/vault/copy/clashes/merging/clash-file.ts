import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { sameBytes } from '../../../../base/file-sha256.ts'
import { fileAt } from '../../files/file-at.ts'
import { fileStamp } from '../../files/saved-here.ts'
import { tmpIn } from '../../files/scratch.ts'

/** The saves that a waiting merge joins, and the one both come from. */
export type MergedSaves = { here: string; other: string; base: string | null }

/** A clashing file as those saves hold it, in scratch files; null where a save has no such file. */
export type ClashFile = { path: string; here: string | null; other: string | null; base: string | null }

/** Reads a clashing file on both sides; `scratch` takes up the files made. Throws when a side can't be read. */
export async function readClashFile(
  root: string,
  path: string,
  saves: MergedSaves,
  scratch: string[],
): Promise<ClashFile> {
  const read = async (save: string | null) => {
    const file = tmpIn(root, 'side')
    scratch.push(file)
    const state = save ? await fileAt(root, path, save, file) : 'absent'
    return { state, file: state === 'written' ? file : null }
  }
  const [here, other, base] = await Promise.all([read(saves.here), read(saves.other), read(saves.base)])
  if (here.state === 'failed') throw new Error(`${path} could not be read on this side; the clash waits`)
  if (other.state === 'failed') throw new Error(`${path} could not be read on the other side; the clash waits`)
  return { path, here: here.file, other: other.file, base: base.file }
}

/** A file that the engine laid beside a clashing one, and how it looked when its text was last compared. */
export type Sidecar = { file: string; stamp: string }

/** The copies of its sides that the engine laid beside a clashing file. One with another text is somebody's own. */
export function sidecarsOf(root: string, { path, here, other, base }: ClashFile): Sidecar[] {
  const sides = { [`${path}~mine`]: here, [`${path}~theirs`]: other, [`${path}~base`]: base }
  return Object.entries(sides)
    .map(([beside, side]) => ({ file: join(root, beside), side }))
    .map(sidecar => ({ ...sidecar, stamp: fileStamp(sidecar.file) }))
    .filter(({ file, side }) => side !== null && sameBytes(file, side))
    .map(({ file, stamp }) => ({ file, stamp }))
}

/** Removes those that nobody has written to since. */
export function removeSidecars(sidecars: readonly Sidecar[]): void {
  for (const { file, stamp } of sidecars) if (fileStamp(file) === stamp) rmSync(file, { force: true })
}
