import { readFileSync } from 'node:fs'
import { linkIdsPath } from './vault-paths.ts'

/** The project that a link address was last found to stand for, or null. */
export function rememberedLink(key: string): string | null {
  try {
    const ids = JSON.parse(readFileSync(linkIdsPath(), 'utf8')) as Record<string, unknown>
    const id = ids[key.toLowerCase()]
    return typeof id === 'string' && /^[0-9a-f]{32}$/.test(id) ? id : null
  } catch {
    return null
  }
}
