import { closeSync, fsyncSync, openSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { fewAtATime } from './pause.ts'

const AT_ONCE = 16
const OPENED = process.platform === 'win32' ? 'r+' : 'r'
/**
 * Some systems don't flush folders or files that can only be read, some drives nothing; others delete files meanwhile, and
 * virus scanners hold new ones.
 */
const LEFT_OUT = new Set(['EISDIR', 'EPERM', 'EACCES', 'EBUSY', 'EINVAL', 'ENOSYS', 'ENOTSUP', 'ENOENT', 'ENOTDIR'])

/** Waits until the disk itself holds these files, and the names in these folders: a power cut can't take them then. */
export async function flushToDisk(paths: string[]): Promise<void> {
  await fewAtATime(paths, AT_ONCE, async path => {
    try {
      const file = await open(path, OPENED)
      await file.sync().finally(() => file.close())
    } catch (error) {
      throwUnlessLeftOut(error)
    }
  })
}

export function flushToDiskSync(path: string): void {
  let file: number | undefined
  try {
    file = openSync(path, OPENED)
    fsyncSync(file)
  } catch (error) {
    throwUnlessLeftOut(error)
  } finally {
    if (file !== undefined) closeSync(file)
  }
}

function throwUnlessLeftOut(error: unknown): void {
  if (!LEFT_OUT.has((error as NodeJS.ErrnoException).code ?? '')) throw error
}
