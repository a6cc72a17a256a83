import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { isHash } from '../../../base/ids.ts'
import { readFields } from '../../../base/json-file.ts'
import { textsIn } from '../../../base/json-of.ts'
import { replaceFile } from '../../../base/replace-file.ts'
import { DOT } from '../../engine/vault-paths.ts'

const MOST = 32

/** The saves at which the copy's view was narrowed, oldest first. */
export function readNarrowed(root: string): string[] {
  const { saves } = readFields(recordFile(root))
  return textsIn(saves)
    .map(save => save.toLowerCase())
    .filter(isHash)
}

/** Notes a narrowing, so that files it left on disk are recognised when the view widens again. */
export function recordNarrowed(root: string, save: string): void {
  const id = save.toLowerCase()
  if (!isHash(id)) return
  const saves = [...readNarrowed(root).filter(known => known !== id), id].slice(-MOST)
  try {
    replaceFile(recordFile(root), JSON.stringify({ saves }))
  } catch (error) {
    console.warn(`[view] ${root}: the narrowing's save could not be recorded: ${(error as Error).message}`)
  }
}

export function clearNarrowed(root: string): void {
  rmSync(recordFile(root), { force: true })
}

function recordFile(root: string): string {
  return join(root, DOT, 'velloran-narrowed')
}
