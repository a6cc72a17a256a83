import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { removeWhole } from '../base/remove-whole.ts'
import type { Shell } from '../desktop/desktop.ts'
import { type Exported, exportCaptureBackup, exportFolderName } from './export-captures.ts'

/** Exports all captures into a new folder, and shows it. Without any there is no folder either. */
export async function exportToDownloads(shell: Shell, downloads: string): Promise<Exported & { folder: string }> {
  const folder = await newFolder(downloads, exportFolderName(Date.now()))
  let counts: Exported | undefined
  try {
    counts = await exportCaptureBackup(folder)
  } finally {
    // What is only half there would be taken for a backup.
    if (!counts || counts.exported + counts.colors === 0) await removeWhole(folder).catch(() => {})
    else await shell.openPath(folder).catch(() => {})
  }
  return { ...counts, folder }
}

/** One that nobody has put anything into. */
async function newFolder(parent: string, name: string, number = 1): Promise<string> {
  const folder = join(parent, number === 1 ? name : `${name} (${number})`)
  await mkdir(parent, { recursive: true })
  try {
    await mkdir(folder)
    return folder
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    return newFolder(parent, name, number + 1)
  }
}
