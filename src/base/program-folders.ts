import { homedir } from 'node:os'
import { join } from 'node:path'

/** Where programs of this system keep a person's settings. */
export function settingsFolder(platform: string = process.platform, env = process.env, home = homedir()): string {
  return folderForBoth(platform, env, home) ?? (env.XDG_CONFIG_HOME || join(home, '.config'))
}

/** Where they keep a person's data. */
export function dataFolder(platform: string = process.platform, env = process.env, home = homedir()): string {
  return folderForBoth(platform, env, home) ?? (env.XDG_DATA_HOME || join(home, '.local', 'share'))
}

/** Where programs of Windows keep what belongs to this computer alone. */
export function localDataFolder(env = process.env, home = homedir()): string {
  return env.LOCALAPPDATA || join(home, 'AppData', 'Local')
}

/** Only Linux tells the two apart. */
function folderForBoth(platform: string, env: NodeJS.ProcessEnv, home: string): string | undefined {
  if (platform === 'win32') return env.APPDATA || join(home, 'AppData', 'Roaming')
  return platform === 'darwin' ? join(home, 'Library', 'Application Support') : undefined
}
