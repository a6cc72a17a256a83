import { basename } from 'node:path'
import { plainLine } from '../base/plain-text.ts'
import { realOf } from '../base/real-of.ts'
import type { Person } from '../channels/person.ts'
import type { Shell } from '../desktop/desktop.ts'
import { runsOnOpen } from '../guards/runs-on-open.ts'
import { pathKey } from '../install/path-key.ts'
import { placeToOpen } from '../vault/history/files-at-saves/opened-old-files.ts'
import { isFullPath } from './editor-launch.ts'

const mayRun = new Set<string>()

/** Opens a file with the program for its kind. The person is asked before one runs, once in the life of this process. */
export async function openFile(person: Person, path: string, shell: Pick<Shell, 'openPath'>): Promise<void> {
  // Anything else is an address to the system, by which programs start.
  if (!isFullPath(path)) return
  const real = realOf(path)
  const key = pathKey(real)
  if (runsOnOpen(path, real) && !mayRun.has(key)) {
    const pressed = await person.ask(
      {
        kind: 'warning',
        text: `Run ${plainLine(basename(path))}?`,
        detail: `${plainLine(real)}\n\nIt is a program or a script, and it runs with your rights.`,
        buttons: ['Run it', 'Cancel'],
        cancel: 1,
        standard: 1,
      },
      'focused',
    )
    if (pressed !== 0) return
    mayRun.add(key)
  }
  await openPath(shell, await placeToOpen(path))
}

/** Has the system open a path. Where it can't, only the log tells. */
export async function openPath(shell: Pick<Shell, 'openPath'>, path: string): Promise<void> {
  await shell.openPath(path).catch((error: Error) => console.warn(`[open] ${path}: ${error.message}`))
}

export function resetForTests(): void {
  mayRun.clear()
}
