import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { DOT } from '../engine/vault-paths.ts'

/**
 * Deletes a folder with everything in it; engine runs that still end in it are waited out. A copy's history goes first:
 * what is left when this is cut short must not pass for a project whose files somebody deleted.
 */
export async function deleteFolder(folder: string): Promise<void> {
  for (const path of [join(folder, DOT), folder])
    await rm(path, { recursive: true, force: true, maxRetries: 8, retryDelay: 150 })
}
