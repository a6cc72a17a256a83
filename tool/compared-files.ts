import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { statAt } from '../src/base/files-and-folders.ts'
import { MIB } from '../src/base/sizes.ts'
import { ERASED } from '../src/vault/history/files-at-saves/file-at-revision.ts'
import { readManyFiles } from '../src/vault/history/files-at-saves/read-many-files.ts'
import { fileAtRevision } from '../src/vault/read-verbs.ts'
import { shown } from './answer.ts'
import type { Changed } from './changed-files.ts'

/** One side of a compared file. Without `bytes` it was erased, or is larger than what fits into one text. */
export type Side = { bytes?: Buffer; mode: '100644' | '100755'; isErased?: true }

export const TEXT_MOST = 256 * MIB

const NO_FILE: Side = { bytes: Buffer.alloc(0), mode: '100644' }

/** Both sides of some changed files: as a save has them, and as another has, or as they are on disk. */
export async function sidesOf(
  root: string,
  files: readonly Changed[],
  from: string,
  to: string | undefined,
): Promise<(file: Changed) => Promise<[before: Side, after: Side]>> {
  const read = files.filter(({ isSame }) => !isSame)
  const before = await savedSides(
    root,
    from,
    read.flatMap(({ path, from, change }) => (change === 'A' ? [] : [from ?? path])),
  )
  const after = to
    ? await savedSides(
        root,
        to,
        read.flatMap(({ path, change }) => (change === 'D' ? [] : [path])),
      )
    : (path: string) => onDisk(root, path)
  return async ({ path, from, change, isSame }) => [
    isSame || change === 'A' ? NO_FILE : await before(from ?? path),
    isSame || (to && change === 'D') ? NO_FILE : await after(path),
  ]
}

async function savedSides(root: string, save: string, paths: readonly string[]) {
  const read = await readManyFiles(root, save, paths)
  return (path: string): Side | Promise<Side> => {
    const file = read.get(path)
    return file ? { bytes: file.bytes, mode: modeOf(file.executable) } : fileAt(root, path, save)
  }
}

/** Empty for a save that lacks the file. */
async function fileAt(root: string, path: string, save: string): Promise<Side> {
  const file = await fileAtRevision(root, path, save)
  if (file.ok) return read(file.path)
  if (file.error === 'not in that version') return NO_FILE
  // The other files can be compared all the same.
  if (file.error === ERASED) return { mode: '100644', isErased: true }
  throw new Error(`${shown(path)}: ${file.error}`)
}

/** A pipe in its place is no file, and reading it would not end. */
function onDisk(root: string, path: string): Side {
  const file = join(root, path)
  return statAt(file)?.isFile() ? read(file) : NO_FILE
}

/** For many small files, reading them at once is several times faster than by way of other threads. */
function read(file: string): Side {
  const { size, mode } = statSync(file)
  return { ...(size <= TEXT_MOST && { bytes: readFileSync(file) }), mode: modeOf((mode & 0o100) !== 0) }
}

function modeOf(isProgram: boolean): Side['mode'] {
  return isProgram ? '100755' : '100644'
}
