import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { readRegularFile } from '../../base/regular-file.ts'
import { vaultHost } from '../../install/vault-host.ts'
import { keptOrigins } from '../cloud/origins.ts'
import { remotesInConfig } from '../rules/engine-config.ts'
import { KELM_DIR, QUARN_DIR } from '../rules/own-folders.ts'

/** The folder in a project that makes it a copy. */
export const DOT = QUARN_DIR
/** The engine's other own folder name. */
export const DOT_KELM = KELM_DIR

/** Whether a folder is a copy. */
export function hasDot(root: string): boolean {
  return existsSync(join(root, DOT))
}

/** Said of a folder that is no copy. */
export const NO_REPOSITORY = 'this folder has no repository yet'

/** The innermost copy that a place lies in, or is. */
export function copyAround(place: string, isCopy = hasDot): string | undefined {
  let folder = place
  while (!isCopy(folder) && dirname(folder) !== folder) folder = dirname(folder)
  return isCopy(folder) ? folder : undefined
}

export function vaultDir(): string {
  return join(vaultHost().userDataDir(), 'vault')
}

export function projectsPath(): string {
  return join(vaultDir(), 'projects.json')
}

/** The file that remembers which project a link address stands for. */
export function linkIdsPath(): string {
  return join(vaultDir(), 'link-ids.json')
}

/** The address of the vault a copy belongs to. */
export function vaultBaseFor(root: string): string {
  return remoteUrlIn(join(root, DOT, 'config.toml')) ?? keptOrigins().vault
}

function remoteUrlIn(configFile: string): string | undefined {
  try {
    return remotesInConfig(readRegularFile(configFile).toString())?.[0]?.replace(/\/+$/, '') || undefined
  } catch {
    return undefined
  }
}
