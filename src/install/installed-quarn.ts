import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { posix, win32 } from 'node:path'
import { getBaseDataDir } from './base-data-folder.ts'
import { identity } from './identity.ts'

/** The command-line tool as the application's set-up placed it for this person, or null. */
export function installedQuarn(platform: NodeJS.Platform = process.platform, env = process.env): string | null {
  const file = platform === 'win32' ? windowsTool(env) : posix.join(getBaseDataDir(platform, env), 'bin', 'quarn')
  return existsSync(file) ? file : null
}

function windowsTool(env: NodeJS.ProcessEnv): string {
  const local = env.LOCALAPPDATA || win32.join(homedir(), 'AppData', 'Local')
  return win32.join(local, identity().cliDir, 'bin', 'quarn.exe')
}
