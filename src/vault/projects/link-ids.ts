import { mkdirSync } from 'node:fs'
import { isId } from '../../base/ids.ts'
import { readFields } from '../../base/json-file.ts'
import { replaceFile } from '../../base/replace-file.ts'
import { linkIdsPath, vaultDir } from '../engine/vault-paths.ts'

const KEPT = 500

/** Remembers which project a share address stands for, so that it can be cloned again without asking. */
export function rememberLink(address: string, id: string): void {
  const ids = new Map(Object.entries(readIds()))
  const key = address.toLowerCase()
  if (ids.get(key) === id) return
  ids.set(key, id)
  try {
    mkdirSync(vaultDir(), { recursive: true })
    replaceFile(linkIdsPath(), JSON.stringify(Object.fromEntries([...ids].slice(-KEPT))))
  } catch {}
}

/** The project that a share address was last found to stand for, or null. */
export function rememberedLink(address: string): string | null {
  const id = readIds()[address.toLowerCase()]
  return isId(id) ? id : null
}

function readIds(): Record<string, unknown> {
  return readFields(linkIdsPath())
}
