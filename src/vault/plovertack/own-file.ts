import { existsSync } from 'node:fs'
import { dirname } from 'node:path'
import { dropEmptyFolders } from '../../base/files-and-folders.ts'
import { readText, removeFile } from './agent-file.ts'
import { type HookOutcome, holds, NOTHING_OF_OURS, outcomeOf } from './harness.ts'
import { type JsonRecord, readJson, same, writeJson } from './json-file.ts'

type Whose = { id: string; name: string; mark: string }

/**
 * Writes a file that holds nothing but our hooks, and those that belong to it. Files of the same name without our mark
 * are somebody else's.
 */
export function ownFileInstall(
  file: string,
  body: JsonRecord,
  { companions = [], ...whose }: Whose & { companions?: { file: string; body: JsonRecord }[] },
): HookOutcome {
  const files = [{ file, body }, ...companions]
  const foreign = files.find(({ file }) => !holds(readText(file) ?? whose.mark, whose.mark))
  if (foreign) {
    return outcomeOf(whose, file, 'skipped', { note: `${foreign.file} exists and is not ours: left as it is` })
  }
  const kept = files.every(({ file, body }) => {
    const read = readJson(file)
    return read.ok && read.existed && same(read.json, body)
  })
  if (!kept) for (const { file, body } of files) writeJson(file, body)
  return outcomeOf(whose, file, kept ? 'kept' : 'written', { mode: 'command' })
}

/**
 * Deletes a file or folder that is wholly ours, which the proof file's mark shows, and what it leaves empty below `root`.
 * The outcome names `file`.
 */
export function ownFileRemove(
  path: string,
  {
    file = path,
    proof = path,
    root = dirname(dirname(path)),
    ...whose
  }: Whose & { file?: string; proof?: string; root?: string },
): HookOutcome {
  if (!existsSync(path)) return outcomeOf(whose, file, 'kept', NOTHING_OF_OURS)
  if (!holds(readText(proof) ?? '', whose.mark)) {
    return outcomeOf(whose, file, 'skipped', { note: `${path} is not ours: left as it is` })
  }
  removeFile(path)
  dropEmptyFolders(root, dirname(path))
  return outcomeOf(whose, file, 'removed')
}
