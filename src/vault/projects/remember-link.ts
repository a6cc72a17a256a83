import { mkdirSync, readFileSync } from 'node:fs'
import { replaceFile } from '../../base/replace-file.ts'
import { linkIdsPath, vaultDir } from '../engine/vault-paths.ts'

const KEPT = 500

/** Remembers which project a share address stands for, so that it can be cloned again without asking. */
export function rememberLink(key: string, id: string): void {
  const ids = new Map(Object.entries(readIds()))
  const address = key.toLowerCase()
  if (ids.get(address) === id) return
  ids.set(address, id)
  try {
    mkdirSync(vaultDir(), { recursive: true })
    replaceFile(linkIdsPath(), JSON.stringify(Object.fromEntries([...ids].slice(-KEPT))))
  } catch {}
}

function readIds(): Record<string, unknown> {
  try {
    const read: unknown = JSON.parse(readFileSync(linkIdsPath(), 'utf8'))
    return read !== null && typeof read === 'object' ? (read as Record<string, unknown>) : {}
  } catch {
    return {}
  }
}
