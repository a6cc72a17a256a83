import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { replaceFile } from '../../../base/replace-file.ts'
import { DOT } from '../../engine/vault-paths.ts'

const MOST = 32

/** The saves at which the copy's view was narrowed, oldest first. */
export function readNarrowed(copy: string): string[] {
  try {
    const { saves } = JSON.parse(readFileSync(recordFile(copy), 'utf8')) as { saves?: unknown }
    return Array.isArray(saves) ? saves.filter(isSave).map(save => save.toLowerCase()) : []
  } catch {
    return []
  }
}

/** Notes a narrowing, so that files it left on disk are recognised when the view widens again. */
export function recordNarrowed(copy: string, save: string): void {
  const id = save.toLowerCase()
  if (!isSave(id)) return
  const saves = [...readNarrowed(copy).filter(known => known !== id), id].slice(-MOST)
  try {
    replaceFile(recordFile(copy), JSON.stringify({ saves }))
  } catch (error) {
    console.warn(`[view] ${copy}: the narrowing's save could not be recorded: ${(error as Error).message}`)
  }
}

export function clearNarrowed(copy: string): void {
  rmSync(recordFile(copy), { force: true })
}

function recordFile(copy: string): string {
  return join(copy, DOT, 'velloran-narrowed')
}

function isSave(id: unknown): id is string {
  return typeof id === 'string' && /^[0-9a-f]{64}$/i.test(id)
}
