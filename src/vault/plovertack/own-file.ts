import { existsSync } from 'node:fs'
import { readText, removeFile } from './agent-file.ts'
import { type HookOutcome, NOTHING_OF_OURS, outcomeOf } from './harness.ts'
import { type JsonRecord, readJson, same, writeJson } from './json-file.ts'
import { holds } from './marks.ts'

export type OwnFile = { file: string; body: JsonRecord }

/** Writes files that hold nothing but our hooks. Files of the same name without our mark are somebody else's. */
export function ownFileInstall(
  files: [OwnFile, ...OwnFile[]],
  harness: { id: string; name: string },
  mark: string,
): HookOutcome {
  const main = files[0].file
  const foreign = files.find(({ file }) => !holds(readText(file) ?? mark, mark))
  if (foreign) {
    return outcomeOf(harness, main, 'skipped', { note: `${foreign.file} exists and is not ours: left as it is` })
  }
  const kept = files.every(({ file, body }) => {
    const read = readJson(file)
    return read.ok && read.existed && same(read.json, body)
  })
  if (!kept) for (const { file, body } of files) writeJson(file, body)
  return outcomeOf(harness, main, kept ? 'kept' : 'written', { mode: 'command' })
}

/** Deletes a file or folder that is wholly ours, which the proof file's mark shows. */
export function ownFileRemove(
  path: string,
  harness: { id: string; name: string },
  mark: string,
  report = path,
  proof = path,
): HookOutcome {
  if (!existsSync(path)) return outcomeOf(harness, report, 'kept', NOTHING_OF_OURS)
  if (!holds(readText(proof) ?? '', mark)) {
    return outcomeOf(harness, report, 'skipped', { note: `${path} is not ours: left as it is` })
  }
  removeFile(path)
  return outcomeOf(harness, report, 'removed')
}
