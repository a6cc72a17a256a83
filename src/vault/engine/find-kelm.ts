import { accessSync, chmodSync, constants, existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { isOnlyOurs } from '../../base/files-and-folders.ts'
import { resourcesFolder } from '../../install/resources-folder.ts'
import { isDevelopmentBuild } from '../cloud/origins.ts'

const HERE = import.meta.dirname
let kelmDirWarned = false

/** Where the engine program lies, or null. */
export function kelmBinaryPath(): string | null {
  return findBin('kelm')
}

/** The engine's program and arguments as the system can start them: a checkout has a script, which Windows does not start. */
export function startable(bin: string, args: readonly string[]): [program: string, args: readonly string[]] {
  return process.platform === 'win32' && !/\.exe$/i.test(bin) ? [process.execPath, [bin, ...args]] : [bin, args]
}

function findBin(name: string): string | null {
  const file = process.platform === 'win32' ? `${name}.exe` : name
  const named = process.env.VELLORAN_KELM_DIR
  if (named && isDevelopmentBuild()) return existing(join(named, file)) ?? existing(join(named, name))
  if (named && !kelmDirWarned) {
    kelmDirWarned = true
    console.warn('velloran: ignoring VELLORAN_KELM_DIR: a released build runs the kelm it ships with')
  }
  return (
    existing(join(resourcesFolder(), 'velloran', name, file)) ||
    existing(join(HERE, '..', name, file)) ||
    packaged(name, file) ||
    // Sources and built programs alike lie three folders deep in a checkout.
    (isDevelopmentBuild() ? existing(join(HERE, '../../../bin', name)) : null)
  )
}

/** The program in the tool's per-platform package, where that is installed beside the application. */
function packaged(name: string, file: string): string | null {
  const inPackage = ['node_modules', '@velloranfiles', `cli-${process.platform}-${process.arch}`, name, file]
  for (let folder = dirname(HERE); ; folder = dirname(folder)) {
    // Some folder above may be one where everybody leaves files.
    const way = inPackage.map((_, at) => join(folder, ...inPackage.slice(0, at + 1)))
    const path = existing(way.at(-1)!)
    if (path && [folder, ...way].every(place => isOnlyOurs(place, HERE))) return runnable(path)
    if (dirname(folder) === folder) return null
  }
}

/** Some installers drop the execute bit of packaged files. */
function runnable(path: string): string {
  if (process.platform === 'win32') return path
  try {
    accessSync(path, constants.X_OK)
  } catch {
    try {
      chmodSync(path, 0o755)
    } catch {}
  }
  return path
}

function existing(path: string): string | null {
  return existsSync(path) ? path : null
}
