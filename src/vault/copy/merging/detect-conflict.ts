import { copyStatus } from '../../engine/copy-status.ts'
import { isPublished } from '../../projects/projects-file.ts'
import type { ProjectRuntime } from '../../turns/runtime.ts'
import { superposeClash } from './superpose-clash.ts'

export type DetectOptions = {
  /** After a forward sync the files hold edits that no save has: the clash is only marked. */
  markOnly?: boolean
}

/**
 * Looks for a clash that an engine merge left. One that can be kept side by side is, and counts as none
 * (`runtime.superposed` lists its paths); true when the project is left in conflict.
 */
export async function detectConflict(
  root: string,
  runtime: ProjectRuntime,
  options: DetectOptions = {},
): Promise<boolean> {
  const status = await copyStatus(root, { offline: !isPublished(root) })
  const files = status.clashing
  if (!status.mergeWaits) return false
  if (files.length > 0 && !options.markOnly) {
    const superposed = await superposeClash(root, status.out, files)
    if (superposed.ok) {
      runtime.superposed = superposed.paths
      delete runtime.conflictFiles
      return false
    }
    console.warn(`[superposition] ${root}: ${superposed.error}`)
  }
  runtime.status = 'conflict'
  runtime.conflictFiles = files
  const what = files.length === 1 ? files[0] : `${files.length || 'some'} files`
  runtime.detail = `${what} changed here and on the other side`
  return true
}
