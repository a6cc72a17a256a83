/*
 * Builds the registry entries that put an "open with" verb into the Explorer's menus, and runs the
 * registry tool once for each. A click then starts this program with the clicked path behind the
 * flag that `openPathFromArgv` looks for. Building is kept apart from running, so the words can be
 * checked on any platform.
 */
import { execFile } from 'node:child_process'
import { join } from 'node:path'
import { ownCommand } from '../app/start-program.ts'
import { systemProgram } from '../base/run-program.ts'
import type { Facts } from '../desktop/desktop.ts'
import { identity } from '../install/install-identity.ts'
import { OPEN_PATH_FLAG } from './open-path.ts'

const CLASSES = 'HKCU\\Software\\Classes'
/** Folders, the empty place in an open folder, and files; `%1` and `%V` are what was clicked. */
const PLACES = [
  ['Directory\\shell', '%1'],
  ['Directory\\Background\\shell', '%V'],
  ['*\\shell', '%1'],
] as const

/** Writes "Open with Velloran" into the menus of the Windows Explorer. */
export function registerExplorerOpenWith(facts: Facts): void {
  for (const { key, subkey, words } of explorerVerbEntries(facts)) {
    // The runs are not awaited, and one that fails is only logged, so the other values are still
    // written.
    execFile(systemProgram('reg', 'win32'), words, { windowsHide: true }, error => {
      if (error) console.warn(`[open-path] could not register ${key}${subkey}: ${error.message}`)
    })
  }
}

/** The registry tool's words for each value. */
export function explorerVerbEntries(
  facts: Facts,
  platform = process.platform,
): Array<{ key: string; subkey: string; words: string[] }> {
  const { packaged, program, programWords, applicationFolder } = facts
  // An empty list makes registering do nothing, so callers need no platform check of their own.
  if (platform !== 'win32' || (!packaged && programWords.length === 0)) return []
  const { explorerVerb, productName } = identity()
  const icon = packaged ? program : join(applicationFolder, 'assets', 'icon.ico')
  return PLACES.flatMap(([place, clicked]) => {
    const key = `${CLASSES}\\${place}\\${explorerVerb}`
    // The value is a single word of the list, so its inner quotes and spaces need no shell
    // escaping; `/f` overwrites an earlier value without asking.
    const entry = (subkey: string, name: string[], value: string) => ({
      key,
      subkey,
      words: ['add', key + subkey, ...name, '/t', 'REG_SZ', '/d', value, '/f'],
    })
    // The quotes around flag and placeholder keep a path with spaces in one word, as in
    // `"--open-path=%1"`.
    return [
      entry('', ['/ve'], `Open with ${productName}`),
      entry('', ['/v', 'Icon'], icon),
      entry('\\command', ['/ve'], `${ownCommand(facts)} "${OPEN_PATH_FLAG}${clicked}"`),
    ]
  })
}
