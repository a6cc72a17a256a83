import { chmodSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Copy } from '../copy.ts'
import type { FileLook } from './file-looks.ts'

/**
 * Whether a file on disk can be run. Where the disk keeps no such mark, it is as the save has it: undefined for a file that
 * no save has at this path.
 */
export function executableAt(
  copy: Copy,
  stats: Pick<FileLook, 'mode'>,
  saved: boolean | undefined,
): boolean | undefined {
  const marked = isMarked(stats)
  return process.platform !== 'win32' && (marked === (saved ?? false) || keepsMarks(copy)) ? marked : saved
}

export function isMarked(stats: Pick<FileLook, 'mode'>): boolean {
  return process.platform !== 'win32' && (stats.mode & 0o100) !== 0
}

/** Drives made for other systems give all files the same mark. */
function keepsMarks(copy: Copy): boolean {
  copy.keepsMarks ??= tryMarks(join(copy.dot, `mark-${process.pid}`))
  return copy.keepsMarks
}

function tryMarks(file: string): boolean {
  try {
    // A link of that name would lead elsewhere.
    rmSync(file, { force: true })
    writeFileSync(file, '', { mode: 0o600, flag: 'wx' })
    if (isMarked(statSync(file))) return false
    chmodSync(file, 0o700)
    return isMarked(statSync(file))
  } catch {
    return false
  } finally {
    rmSync(file, { force: true })
  }
}
