import { readFileSync } from 'node:fs'
import { type SavedFile, writeSavedFile } from '../../engine/write-saved-file.ts'
import { hereElseOnVault } from '../../history/here-else-on-vault.ts'
import { readPosition } from '../../history/position.ts'
import { withScratch } from './scratch.ts'

export type FileAt = Exclude<SavedFile, 'erased'>

const WRITE_MS = 1_800_000

/** Writes a file as of a save to `dest`. Offline first, once more online when a piece is not here. */
export async function fileAt(
  root: string,
  path: string,
  save: string,
  dest: string,
  options: { online?: boolean } = {},
): Promise<FileAt> {
  const file = await writeAt(root, path, save, dest, options.online)
  return file === 'erased' ? 'failed' : file
}

/** The same, where an erased text counts as no file: it comes back for nobody, and whoever waited for it would wait for ever. */
export async function fileLeftAt(root: string, path: string, save: string, dest: string): Promise<FileAt> {
  const file = await writeAt(root, path, save, dest)
  return file === 'erased' ? 'absent' : file
}

/** Whether a save lists a file whose text was erased from the history, so that nobody has it any more. */
export async function isErasedAt(root: string, path: string, save: string): Promise<boolean> {
  return withScratch(root, 'read', async scratch => (await writeAt(root, path, save, scratch)) === 'erased')
}

async function writeAt(root: string, path: string, save: string, dest: string, online = false): Promise<SavedFile> {
  const write = (offline: boolean) => writeSavedFile(root, path, save, dest, { offline, timeoutMs: WRITE_MS })
  return (await (online ? write(false) : hereElseOnVault(root, write))).file
}

/** A file's text as of a save, or null when it is not in the save or cannot be read. */
export async function textAtRevision(root: string, file: string, save: string): Promise<string | null> {
  return withScratch(root, 'read', async scratch =>
    (await fileAt(root, file, save, scratch)) === 'written' ? readFileSync(scratch, 'utf8') : null,
  )
}

/** Writes the version that the copy's current save holds. */
export async function keptTo(root: string, path: string, dest: string): Promise<FileAt> {
  const position = await readPosition(root)
  return position ? fileLeftAt(root, path, position.revision, dest) : 'failed'
}
