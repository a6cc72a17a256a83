import { isFullPath } from '../app/editor-launch.ts'
import { openPath } from '../app/open-file.ts'
import { isFolder, isPlainFolder } from '../base/is-folder.ts'
import { LONGEST_PATH } from '../base/longest-path.ts'
import type { Desktop } from '../desktop/desktop.ts'

type Shell = Desktop['shell']

/** Opens a folder in the file manager, and shows any other path selected in its folder. */
export async function showInFileManager(shell: Shell, path: string): Promise<void> {
  if (!isFullPath(path)) return
  if (isPlainFolder(path)) await openPath(shell, path)
  else shell.showInFolder(path)
}

/** The path itself, or the nearest folder above it that exists. */
export function nearestFolder(path: string): string | undefined {
  let start = path.slice(0, LONGEST_PATH)
  while (start !== '' && !isFolder(start)) {
    start = start.slice(0, Math.max(start.lastIndexOf('/'), start.lastIndexOf('\\'), 0))
  }
  return start || undefined
}
