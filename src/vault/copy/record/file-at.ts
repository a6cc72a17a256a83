import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { kelm } from '../../engine/kelm.ts'
import type { KelmResult } from '../../engine/kelm-result.ts'
import { engineSaid } from '../../engine/said.ts'
import { readPosition } from '../../history/position.ts'
import { dropTmp, tmpIn } from './scratch.ts'

export type FileAt = 'written' | 'absent' | 'failed'

const WRITE_MS = 1_800_000

/** Writes a file as of a save to `dest`. Offline first, once more online when a piece is not here. */
export async function fileAt(
  root: string,
  path: string,
  save: string,
  dest: string,
  options: { online?: boolean } = {},
): Promise<FileAt> {
  const run = await writeAt(root, path, save, dest, options)
  if (run.ok && existsSync(dest)) return 'written'
  return engineSaid(run.out, 'not in that save') && !engineSaid(run.out, 'piece not here') ? 'absent' : 'failed'
}

/** Whether a save lists a file whose text was erased from the history, so that nobody has it any more. */
export async function isErasedAt(root: string, path: string, save: string): Promise<boolean> {
  const scratch = tmpIn(root, 'read')
  try {
    return engineSaid((await writeAt(root, path, save, scratch)).out, 'text was erased')
  } finally {
    dropTmp(scratch)
  }
}

async function writeAt(
  root: string,
  path: string,
  save: string,
  dest: string,
  options: { online?: boolean } = {},
): Promise<KelmResult> {
  mkdirSync(dirname(dest), { recursive: true })
  // Runs that answer in records go to an engine that runs already: files are read by the thousand.
  const args = ['--json', 'file', 'write', '--path', path, '--revision', save, '--output', dest]
  const offline = !options.online
  const run = await kelm(root, args, { timeoutMs: WRITE_MS, offline })
  const isElsewhere = !run.ok && offline && engineSaid(run.out, 'piece not here')
  return isElsewhere ? kelm(root, args, { timeoutMs: WRITE_MS }) : run
}

/** A file's text as of a save, or null when it is not in the save or cannot be read. */
export async function textAtRevision(root: string, file: string, save: string): Promise<string | null> {
  const scratch = tmpIn(root, 'read')
  try {
    return (await fileAt(root, file, save, scratch)) === 'written' ? readFileSync(scratch, 'utf8') : null
  } finally {
    dropTmp(scratch)
  }
}

/** Writes the version that the copy's current save holds. */
export async function keptTo(root: string, path: string, dest: string): Promise<FileAt> {
  const position = await readPosition(root)
  return position ? fileAt(root, path, position.revision, dest) : 'failed'
}
