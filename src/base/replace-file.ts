import { renameSync, rmSync, writeFileSync } from 'node:fs'
import { sleepSync } from './sleep-sync.ts'

const RENAME_TRIES = 10
const RENAME_WAIT_MS = 15

/**
 * Writes a file whole: readers meet the old content or the new one, never a part. The folder must exist. Throws when
 * the file could not be replaced; the old content then still stands.
 */
export function replaceFile(file: string, content: string | Uint8Array, options: { mode?: number } = {}): void {
  const temporary = `${file}.${process.pid}.tmp`
  try {
    writeFileSync(temporary, content, options.mode === undefined ? {} : { mode: options.mode })
    renameOver(temporary, file)
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
}

/** Renames over an existing file, waiting out the moments in which Windows refuses because somebody reads it. */
export function renameOver(from: string, to: string): void {
  for (let attempt = 1; ; attempt++) {
    try {
      renameSync(from, to)
      return
    } catch (error) {
      const code = (error as NodeJS.ErrnoException).code ?? ''
      if (attempt >= RENAME_TRIES || !['EPERM', 'EACCES', 'EBUSY'].includes(code)) throw error
      sleepSync(RENAME_WAIT_MS)
    }
  }
}
