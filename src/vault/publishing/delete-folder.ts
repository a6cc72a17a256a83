import { join } from 'node:path'
import { removeWhole } from '../../base/remove-whole.ts'
import { DOT } from '../engine/vault-paths.ts'

/**
 * Deletes a folder with everything in it; engine runs that still end in it are waited out. A copy's history goes first:
 * what is left when this is cut short must not pass for a project whose files somebody deleted.
 */
export async function deleteFolder(folder: string): Promise<void> {
  for (const path of [join(folder, DOT), folder]) await removeWhole(path)
}
