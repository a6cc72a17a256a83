import { homedir } from 'node:os'
import { join } from 'node:path'

/** Where the cloud that the program starts on this computer keeps its state. */
export function usualFolder(platform = process.platform, env = process.env): string {
  return join(programsFolder(platform, env), 'velloran', 'local-cloud')
}

function programsFolder(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): string {
  if (platform === 'win32') return env.APPDATA || join(homedir(), 'AppData', 'Roaming')
  if (platform === 'darwin') return join(homedir(), 'Library', 'Application Support')
  return env.XDG_DATA_HOME || join(homedir(), '.local', 'share')
}
