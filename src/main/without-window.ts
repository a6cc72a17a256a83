import { accessSync, constants } from 'node:fs'
import { isDiskFull } from '../base/files-and-folders.ts'
import { getBaseDataDir } from '../install/base-data-folder.ts'

/** What started the program goes on without a window then. */
export const NO_WINDOW = 69

/** Ends the program where it can't show itself. */
export function endWithoutWindow(why: string): never {
  process.stderr.write(`Velloran can't open its window here: ${why}\n`)
  process.exit(NO_WINDOW)
}

/** Why the start failed: where nothing can be written, the fault names only a file that people don't know. */
export function whyNotStarted(error: Error, folder = getBaseDataDir()): string {
  if (isDiskFull(error)) return `the disk that holds ${folder} is full: make room there`
  try {
    accessSync(folder, constants.W_OK)
    return error.message
  } catch {
    return `the folder ${folder} cannot be written to`
  }
}

/** Why no program could show a window here; without the reason a browser would be started again and again. */
export function missingDisplay(): string | undefined {
  if (
    process.platform !== 'linux' ||
    process.env.VELLORAN_UNSEEN === '1' ||
    process.env.DISPLAY ||
    process.env.WAYLAND_DISPLAY
  )
    return undefined
  return 'there is no display'
}
