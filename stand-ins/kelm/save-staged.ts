import { fact, setFact, sql } from '../store/database.ts'
import { compareLists, editList, type FileEntry } from '../store/file-lists.ts'
import { newId } from '../store/hashes.ts'
import { makeSave, needSave, type Save } from '../store/saves.ts'
import type { Copy } from './copy.ts'
import { hashOnDisk } from './disk/disk-files.ts'
import { leftOut } from './left-out.ts'
import type { Output } from './output/output.ts'
import { linksNow, mergeParents, positionOf, setPosition, waitingMerge, workingFiles } from './position.ts'
import { restoredIds } from './restored-ids.ts'
import { pairMoves, stagedFiles } from './staged.ts'

/** Makes the next save of the branch out of what is staged, and stands on it. Runs inside one transaction. */
export function saveStaged(
  copy: Copy,
  message: string,
  author: string | undefined,
  metadata: [string, string][],
): Save {
  const { store } = copy
  const staged = stagedFiles(copy)
  const moves = pairMoves(staged)
  const { branch, save: working } = positionOf(copy)
  const incoming = waitingMerge(copy)?.incoming
  const parents = working && incoming ? mergeParents(copy, working.id, incoming) : working ? [working.id] : []
  const ofBoth = parents.length > 1 ? idsOfBoth(copy, needSave(store, parents[0]!).files) : undefined
  const restored = restoredIds(
    store,
    working?.id,
    staged.filter(({ path }) => !moves.has(path)),
  )
  const edits = staged.map(({ path, before, after }): [string, FileEntry | undefined] => {
    if (!after) return [path, undefined]
    const older = before ?? moves.get(path)?.before
    const id = ofBoth?.get(path) ?? after.id ?? older?.id ?? restored.get(path) ?? newId()
    const mark = (after.executable ?? older?.executable) ? { executable: true as const } : {}
    return [path, { hash: after.hash, id, size: after.size, ...mark }]
  })
  const marks = JSON.parse(fact(store, 'marks') ?? '[]') as [string, string][]
  const save = makeSave(store, {
    parents,
    branch: branch.id,
    files: editList(store, workingFiles(copy), edits),
    links: linksNow(copy),
    metadata: [
      ...(author === undefined ? [] : [['created-by', author] as [string, string]]),
      ['message', message],
      ['timestamp', Date.now()],
      ['branch', branch.id],
      ...marks,
      ...metadata,
    ],
  })
  setPosition(copy, { ...branch, latest: save.id }, save.id)
  sql(store, 'delete from changed where path in (select path from staged)').run()
  const left = leftOut(store)
  const forget = sql(store, 'delete from left_out where path = ?')
  // A merge may have brought files that can't be in the folder.
  for (const { path, after } of staged)
    if (left.has(path) && (!after || hashOnDisk(copy, path) === after.hash)) forget.run(path)
  for (const table of ['staged', 'clash']) sql(store, `delete from ${table}`).run()
  for (const name of ['links', 'merge', 'marks']) setFact(store, name, undefined)
  return save
}

/**
 * The ids of files that both sides of a merge made, by their paths: each stays the one that others know, as their words
 * and posts are about it.
 */
function idsOfBoth(copy: Copy, known: string): Map<string, string> {
  const differ = [...compareLists(copy.store, workingFiles(copy), known)]
  // The same file may have moved here, and another one be in its place.
  const here = new Set(differ.map(({ before }) => before?.id))
  return new Map(
    differ.flatMap(({ path, before, after }) => (before && after && !here.has(after.id) ? [[path, after.id]] : [])),
  )
}

export function tellSave(out: Output, { number, id }: Save): void {
  out.line(`Revision : ${number}`)
  out.line(`Signature : ${id}`)
}
