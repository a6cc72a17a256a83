import { closeSync, existsSync, readSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { openToRead } from '../../base/files-and-folders.ts'
import { FOLDS_CASE } from '../../install/path-key.ts'
import { vaultHost } from '../../install/vault-host.ts'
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

const ID_BYTES = 16

/** A copy's identity on the vault, 32 hex digits, read afresh; null when the folder has none. */
export function repoIdAt(root: string): string | null {
  let file: number | undefined
  try {
    file = openToRead(join(root, DOT, 'id'))
    const bytes = Buffer.alloc(ID_BYTES)
    return readSync(file, bytes, 0, ID_BYTES, 0) === ID_BYTES ? bytes.toString('hex') : null
  } catch {
    return null
  } finally {
    if (file !== undefined) closeSync(file)
  }
}

const IGNORES_CASE = new Map<string, boolean>()

/** Whether a copy's file system takes names that differ in letter case alone for the same. */
export function fileSystemIgnoresCase(folder: string): boolean {
  const root = resolve(folder)
  if (!hasDot(root)) return FOLDS_CASE
  let folds = IGNORES_CASE.get(root)
  if (folds === undefined) IGNORES_CASE.set(root, (folds = existsSync(join(root, DOT.toUpperCase()))))
  return folds
}
