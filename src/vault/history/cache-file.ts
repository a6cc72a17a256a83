import { createHash } from 'node:crypto'
import { join } from 'node:path'
import { vaultDir } from '../engine/vault-paths.ts'

/** A file or folder of the vault's cache that belongs to one copy. */
export function cacheFile(kind: string, key: string, ending = ''): string {
  const name = createHash('sha256').update(key).digest('hex').slice(0, 16)
  return join(vaultDir(), '.cache', kind, `${name}${ending}`)
}
