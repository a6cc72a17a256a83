import { mkdirSync } from 'node:fs'
import { posix, win32 } from 'node:path'
import { dataFolder } from '../base/program-folders.ts'
import { identity } from './install-identity.ts'

/** The per-user folder of this install, from the environment as it is now. */
export function getBaseDataDir(platform = process.platform, env = process.env): string {
  const { join } = platform === 'win32' ? win32 : posix
  return join(dataFolder(platform, env), identity().appData)
}

type VelloranPaths = { dataDir: string; settingsStore: string; appStore: string }

let paths: VelloranPaths | undefined

/** The base data folder and the two settings files in it, fixed for the process on first use. */
export function velloranPaths(): VelloranPaths {
  if (!paths) {
    const { join } = process.platform === 'win32' ? win32 : posix
    const dataDir = getBaseDataDir()
    paths = { dataDir, settingsStore: join(dataDir, 'settings.json'), appStore: join(dataDir, 'app-settings.json') }
  }
  return paths
}

export function ensureDataDirs(): void {
  mkdirSync(velloranPaths().dataDir, { recursive: true })
}

export function resetForTests(): void {
  paths = undefined
}
