import { createHash } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { replaceFile } from '../../base/replace-file.ts'
import { vaultDir } from '../engine/vault-paths.ts'

/** A file or folder of the vault's cache that belongs to one copy. */
export function cacheFile(kind: string, key: string, ending = ''): string {
  const name = createHash('sha256').update(key).digest('hex').slice(0, 16)
  return join(vaultDir(), '.cache', kind, `${name}${ending}`)
}

/** Where the disk does not take it, what is asked again later is only slower. */
export function writeCache(file: string, value: unknown): void {
  try {
    mkdirSync(dirname(file), { recursive: true })
    replaceFile(file, JSON.stringify(value), { flush: false })
  } catch {}
}
