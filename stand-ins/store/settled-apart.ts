import { type ClashRecord, RECORD, readRecord, type Version } from './clash-record.ts'
import type { Store } from './database.ts'
import { type FileEntry, fileAt } from './file-lists.ts'
import type { Merged } from './merge-lists.ts'
import { type Save, savesBeyond } from './saves.ts'

/**
 * Adds to a merge the clashes that both sides settled, each their own way. Who kept the version at the path changed no file,
 * so that the other's choice would win without a word.
 */
export function withSettledApart(
  store: Store,
  merged: Merged,
  base: Save | undefined,
  mine: Save,
  theirs: Save,
): Merged {
  if (!base || !fileAt(store, base.files, RECORD)) return merged
  const [before, ...after] = [base, mine, theirs].map(save => readRecord(store, save))
  for (const [path, { versions }] of Object.entries(before!.paths)) {
    if (after.some(({ paths }) => paths[path]) || merged.clashes.some(clash => clash.path === path)) continue
    const [ours, others] = [mine, theirs].map(({ files }) => fileAt(store, files, path))
    if (ours?.hash === others?.hash) continue
    const [one, other] = [mine, theirs].map(side => settledAs(store, base, side, path, versions))
    if (!one || !other || one.file?.hash === other.file?.hash) continue
    merged.edits.delete(path)
    merged.clashes.push({ path, base: fileAt(store, base.files, path), mine: ours, theirs: others })
  }
  return merged
}

/** What a side's settling left at the path, whatever was written there since. */
function settledAs(
  store: Store,
  base: Save,
  side: Save,
  path: string,
  versions: Version[],
): { file: FileEntry | undefined } | undefined {
  const isSettled = ({ paths, settled = [] }: ClashRecord) =>
    !paths[path] && versions.some(({ save, by }) => settled.includes(`${save}|${by}`))
  const settling = savesBeyond(store, side.id, [base.id]).find(save => isSettled(readRecord(store, save)))
  return settling && { file: fileAt(store, settling.files, path) }
}
