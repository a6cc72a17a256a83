import { readPosition } from '../../../history/position.ts'
import { versionDiffQuiet } from '../../../history/version-diff.ts'
import { tellsOfClashes } from '../../../rules/own-folders.ts'

/** A copy that stands on an earlier save of its branch; the next save of every change undoes what came after it. */
export type GoneBack = {
  /** The number of the save it stands on. */
  on: number
  /** How many files have changed since; nothing when that can't be read. */
  files?: number
}

export async function goneBack(root: string): Promise<GoneBack | null> {
  const position = await readPosition(root)
  if (!position?.tip || position.tip === position.revision) return null
  const diff = await versionDiffQuiet(root, position.revision, position.tip)
  if (!diff.ok) return { on: position.revisionNumber }
  const { length } = diff.files.filter(({ path }) => !tellsOfClashes(path))
  return length > 0 ? { on: position.revisionNumber, files: length } : null
}
