import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { localDataFolder } from '../base/program-folders.ts'
import { getBaseDataDir } from './base-data-folder.ts'
import { identity } from './install-identity.ts'

/** The command-line tool as the application's set-up placed it for this person, or null. */
export function installedQuarn(): string | null {
  const windows = process.platform === 'win32'
  const file = windows ? join(windowsToolFolder(), 'quarn.exe') : join(getBaseDataDir(), 'bin', 'quarn')
  return existsSync(file) ? file : null
}

/** Where this person's command-line tools lie on Windows. */
export function windowsToolFolder(): string {
  return join(localDataFolder(), identity().cliDir, 'bin')
}
