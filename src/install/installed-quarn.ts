import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { posix, win32 } from 'node:path'
import { getBaseDataDir } from './base-data-folder.ts'
import { identity } from './identity.ts'

/** The command-line tool as the application's set-up placed it for this person, or null. */
export function installedQuarn(): string | null {
  const file = process.platform === 'win32' ? windowsTool() : posix.join(getBaseDataDir(), 'bin', 'quarn')
  return existsSync(file) ? file : null
}

function windowsTool(): string {
  const local = process.env.LOCALAPPDATA || win32.join(homedir(), 'AppData', 'Local')
  return win32.join(local, identity().cliDir, 'bin', 'quarn.exe')
}
