import { homedir } from 'node:os'
import { isAbsolute, join } from 'node:path'

/** Where programs of this system keep a person's settings. */
export function settingsFolder(platform: string = process.platform, env = process.env, home = homedir()): string {
  return folderForBoth(platform, env, home) ?? xdgFolder('CONFIG', env, home)
}

/** Where they keep a person's data. */
export function dataFolder(platform: string = process.platform, env = process.env, home = homedir()): string {
  return folderForBoth(platform, env, home) ?? xdgFolder('DATA', env, home)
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

const USUAL = { CONFIG: '.config', DATA: '.local/share', CACHE: '.cache', BIN: '.local/bin' }

/**
 * One of the folders that people of Linux may have elsewhere. What is no full path counts as not said, as with other
 * programs: it would mean another folder wherever one is started.
 */
export function xdgFolder(kind: keyof typeof USUAL, env = process.env, home = homedir()): string {
  const said = env[`XDG_${kind}_HOME`]
  return said && isAbsolute(said) ? said : join(home, USUAL[kind])
}
