import { cpSync, existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, posix, win32 } from 'node:path'
import { settingsFolder } from '../base/program-folders.ts'
import { moveFolder } from '../base/replace-file.ts'
import { pathKey } from '../install/path-key.ts'

const CARRIED_FILE = '.carried'

/** What belongs to one run, or is made again. */
const LEFT_BEHIND: ReadonlySet<string> = new Set([
  'Cache',
  'Code Cache',
  'GPUCache',
  'DawnGraphiteCache',
  'DawnWebGPUCache',
  'Crashpad',
  'Shared Dictionary',
  'shared_proto_db',
  'VideoDecodeStats',
  'blob_storage',
  'DIPS',
  'DIPS-wal',
  'SharedStorage',
  'SharedStorage-wal',
  'DevToolsActivePort',
  'lockfile',
  'thumbcache',
  'main-window.hwnd',
  'engine-service.json',
])

/** Copies into a data folder, once in its life, what an earlier Velloran kept elsewhere. What it has already stays. */
export function carryEarlierUserData(
  dataFolder: string,
  earlierFolders = earlierUserDataDirs(),
): { from: string | null; copied: string[] } {
  if (existsSync(join(dataFolder, CARRIED_FILE))) return { from: null, copied: [] }
  const from =
    earlierFolders.find(
      folder =>
        pathKey(folder) !== pathKey(dataFolder) &&
        (existsSync(join(folder, 'Local Storage')) || existsSync(join(folder, 'vault'))),
    ) ?? null
  mkdirSync(dataFolder, { recursive: true })
  const copied = from === null ? [] : readdirSync(from).filter(name => isCarried(name) && copy(from, dataFolder, name))
  const record = { from, at: new Date().toISOString(), copied }
  writeFileSync(join(dataFolder, CARRIED_FILE), JSON.stringify(record, null, 2))
  return { from, copied }
}

/** Where earlier versions kept their data, the latest first. */
export function earlierUserDataDirs(platform = process.platform, env = process.env, home = homedir()): string[] {
  const { join } = platform === 'win32' ? win32 : posix
  const folder = settingsFolder(platform, env, home)
  return [join(folder, 'velloran-desktop'), join(folder, 'Velloran')]
}

function isCarried(name: string): boolean {
  return !LEFT_BEHIND.has(name) && !/\.log$/i.test(name) && name !== CARRIED_FILE
}

/** Under a name of its own until it is whole: a half-copied folder would pass for one that was there already. */
function copy(from: string, to: string, name: string): boolean {
  const target = join(to, name)
  const half = `${target}.carrying`
  try {
    if (existsSync(target)) return false
    rmSync(half, { recursive: true, force: true })
    cpSync(join(from, name), half, { recursive: true, preserveTimestamps: true, verbatimSymlinks: true })
    moveFolder(half, target)
    return true
  } catch {
    rmSync(half, { recursive: true, force: true })
    return false
  }
}
