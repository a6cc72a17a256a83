import { lstat, readdir, rm, unlink } from 'node:fs/promises'
import { join } from 'node:path'
import { fewAtATime } from './pause.ts'

const FILES_AT_ONCE = 16

/**
 * Deletes a file or folder with everything in it, also when others still end their work there. The library's own call
 * asks for all that a tree holds at once, and a process with a big one stands still while the answers come in.
 */
export async function removeWhole(path: string): Promise<void> {
  const found = await lstat(path).catch(() => undefined)
  if (found?.isDirectory()) await removeFiles(path)
  await rm(path, { recursive: true, force: true, maxRetries: 8, retryDelay: 150 })
}

/** Deletes the files of a tree, a few at a time. What can't be deleted is left, for somebody to be told why. */
async function removeFiles(folder: string): Promise<void> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  const files = entries.filter(entry => !entry.isDirectory())
  await fewAtATime(files, FILES_AT_ONCE, ({ name }) => unlink(join(folder, name)).catch(() => {}))
  for (const entry of entries) if (entry.isDirectory()) await removeFiles(join(folder, entry.name))
}
