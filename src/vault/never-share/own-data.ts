import { realpathSync } from 'node:fs'
import { relative, resolve, sep } from 'node:path'
import { getBaseDataDir } from '../../install/base-data-folder.ts'
import { isInFolder } from '../../install/path-key.ts'
import { vaultHost } from '../../install/vault-host.ts'
import { exactLine } from './held-keys.ts'

/** Where this program keeps the sign-in, below a folder that holds it, as in a home folder. */
export function ownDataInside(folder: string): string[] {
  const roots = [resolve(folder), real(folder)]
  const inside = new Set<string>()
  for (const place of [vaultHost().userDataDir(), getBaseDataDir()])
    for (const root of roots)
      for (const data of [resolve(place), real(place)])
        if (isInFolder(data, root)) inside.add(relative(root, data).split(sep).join('/'))
  return [...inside]
}

/** The lock lines that keep it out of every save. */
export function ownDataLocks(root: string): string[] {
  return ownDataInside(root).flatMap(path => (path === '' ? [] : [`${exactLine(path)}/`]))
}

function real(path: string): string {
  try {
    return realpathSync(path)
  } catch {
    return resolve(path)
  }
}
