import { rm } from 'node:fs/promises'

/** Deletes a folder with everything in it; engine runs that still end in it are waited out. */
export async function deleteFolder(folder: string): Promise<void> {
  await rm(folder, { recursive: true, force: true, maxRetries: 8, retryDelay: 150 })
}
