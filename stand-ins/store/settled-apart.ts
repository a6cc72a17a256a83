import { type ClashRecord, RECORD, readRecord } from './clash-record.ts'
import type { Store } from './database.ts'
import { fileAt } from './file-lists.ts'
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
  const clashing = new Set(merged.clashes.map(({ path }) => path))
  const settled = Object.entries(before!.paths).filter(([path]) => {
    const isSame = hashAt(store, mine, path) === hashAt(store, theirs, path)
    return !isSame && !clashing.has(path) && !after.some(({ paths }) => paths[path])
  })
  if (settled.length === 0) return merged
  const since = [mine, theirs].map(side =>
    savesBeyond(store, side.id, [base.id]).map(save => ({ save, record: readRecord(store, save) })),
  )
  for (const [path, { versions }] of settled) {
    const isSettled = ({ paths, settled = [] }: ClashRecord) =>
      !paths[path] && versions.some(({ save, by }) => settled.includes(`${save}|${by}`))
    // What a side's settling left at the path, whatever was written there since.
    const [one, other] = since.map(saves => saves.find(({ record }) => isSettled(record))?.save)
    if (!one || !other || hashAt(store, one, path) === hashAt(store, other, path)) continue
    const at = ({ files }: Save) => fileAt(store, files, path)
    merged.edits.delete(path)
    merged.clashes.push({ path, base: at(base), mine: at(mine), theirs: at(theirs) })
  }
  return merged
}

const hashAt = (store: Store, { files }: Save, path: string): string | undefined => fileAt(store, files, path)?.hash
