import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { sleepSync } from './sleep-sync.ts'

export const RENAME_TRIES = 10
const RENAME_WAIT_MS = 15
const FOLDER_TRIES = 200

/**
 * Writes a file whole: readers meet the old content or the new one, never a part. The folder must exist. Throws when
 * the file could not be replaced; the old content then still stands.
 */
export function replaceFile(file: string, content: string | Uint8Array, options: { mode?: number } = {}): void {
  const temporary = `${file}.${process.pid}.tmp`
  try {
    // One left by a process that crashed may be open to others, and a link of that name would lead elsewhere.
    rmSync(temporary, { force: true })
    writeFileSync(temporary, content, { flag: 'wx', ...options })
    renameOver(temporary, file)
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
}

/** Moves a folder that was written just now, which Windows refuses for as long as a virus scanner reads in it. */
export function moveFolder(from: string, to: string): void {
  renameOver(from, to, process.platform === 'win32' ? FOLDER_TRIES : 1)
}

/** Renames over an existing file, waiting out the moments in which Windows refuses because somebody reads it. */
export function renameOver(from: string, to: string, tries = RENAME_TRIES, waitMs = RENAME_WAIT_MS): void {
  for (let attempt = 1; ; attempt++) {
    try {
      renameSync(from, to)
      return
    } catch (error) {
      const code = (error as NodeJS.ErrnoException).code ?? ''
      if (attempt >= tries || !['EPERM', 'EACCES', 'EBUSY'].includes(code)) throw error
      sleepSync(waitMs)
    }
  }
}

/**
 * Writes a file whole for its owner alone, with its folder when that is missing. Where the file cannot be replaced it
 * is written in place, which throws when that fails too.
 */
export function writeFileAtomic(file: string, text: string): void {
  mkdirSync(dirname(file), { recursive: true })
  try {
    replaceFile(file, text, { mode: 0o600 })
  } catch {
    writeFileSync(file, text, { mode: 0o600 })
  }
}
