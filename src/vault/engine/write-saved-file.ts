import { existsSync, mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { type KelmOptions, kelm } from './kelm.ts'
import type { KelmResult } from './kelm-result.ts'
import { lacksPiece } from './output/why-stopped.ts'

const ERASED = /erased from (?:the )?history/i
const NOT_IN_THAT_SAVE =
  /file not found|path not found|no such file|no such path|not found in revision|not found in tree|not in that version/i

/** `erased`: its text was taken out of the history, so that nobody has it any more. */
export type SavedFile = 'written' | 'absent' | 'erased' | 'failed'

/** Writes a file to `dest` as a save holds it, the copy's current one when none is named. */
export async function writeSavedFile(
  root: string,
  path: string,
  save: string | undefined,
  dest: string,
  options: KelmOptions,
): Promise<KelmResult & { file: SavedFile }> {
  mkdirSync(dirname(dest), { recursive: true })
  // Runs that answer in records go to an engine that runs already: files are read by the thousand.
  const args = ['--json', 'file', 'write', '--path', path, ...(save ? ['--revision', save] : []), '--output', dest]
  const run = await kelm(root, args, options)
  return { ...run, file: run.ok && existsSync(dest) ? 'written' : notWritten(run) }
}

function notWritten({ out }: KelmResult): SavedFile {
  if (ERASED.test(out)) return 'erased'
  return NOT_IN_THAT_SAVE.test(out) && !lacksPiece(out) ? 'absent' : 'failed'
}
