import { LONGEST_NAME } from '../../src/base/file-names.ts'
import { atomically, fact, setFact } from '../store/database.ts'
import { editList, type FileChange, type FileEntry, fileAt } from '../store/file-lists.ts'
import { type Clash, type Merge, type Merged, mergeSaves, saveMerge } from '../store/merge-saves.ts'
import { keepBytes } from '../store/pieces.ts'
import { metadataOf, needSave, type Save } from '../store/saves.ts'
import { keepClash, SIDECARS } from './clashes.ts'
import { type ContentRules, contentRules, inView } from './content-rules.ts'
import type { Copy } from './copy.ts'
import { fileOnDisk } from './disk/disk-files.ts'
import { replaceFiles } from './disk/replace-files.ts'
import type { Replacement } from './disk/write-files.ts'
import { needPieces } from './missing-pieces.ts'
import { forgetStaged } from './move-copy.ts'
import { Failure } from './output/failure.ts'
import { planChanges, restoring, stopAtEdits } from './plan-move.ts'
import { linksAfter, mergeParents, positionOf, setPosition, waitingMerge } from './position.ts'
import { stageFile } from './staged.ts'
import { savedSide, textOfFile } from './text-of-file.ts'

/** The save that a clean merge made, or how many files clash. */
export type MergeResult = { save: Save | undefined; clashes: number }

/**
 * Merges a save into the one this copy stands on. A clean merge is saved at once; with a clash nothing is saved, and
 * the merge waits in the folder for the next save.
 */
export function mergeInto(copy: Copy, incoming: Save, message: string, author?: string): MergeResult {
  const { branch, save } = positionOf(copy)
  const merge = mergeHere(copy, save!, incoming)
  const { mine, merged } = merge
  const links = JSON.stringify(linksAfter(copy, merge.links))
  const rules = contentRules(copy)
  const changes: FileChange[] = []
  for (const [path, after] of merged.edits) {
    if (inView(rules, path)) changes.push({ path, before: fileAt(copy.store, mine.files, path), after })
  }
  const plan = planChanges(copy, changes)
  const clashes = merged.clashes.map(clash => ({ ...clash, here: fileHere(copy, rules, clash) }))
  const clashing = planChanges(
    copy,
    clashes.map(({ path, here }) => ({ path, before: here, after: here })),
  )
  stopAtEdits([...plan.edited, ...clashing.edited])
  if (clashes.length > 0)
    return waitForPerson(copy, merged, clashes, plan.files, { incoming: incoming.id, message }, links)
  let made: Save | undefined
  const state = () => {
    const by = author ?? metadataOf(mine, 'created-by')
    const parents = mergeParents(copy, mine.id, incoming.id)
    made = saveMerge(copy.store, merge, { branch: branch.id, message, by, parents })
    setPosition(copy, { ...branch, latest: made.id }, made.id)
    if (fact(copy.store, 'links') !== undefined) setFact(copy.store, 'links', links)
  }
  const becomes = atomically(copy.store, () => editList(copy.store, mine.files, merged.edits))
  replaceFiles(copy, plan.files, state, { becomes })
  return { save: made, clashes: 0 }
}

function mergeHere(copy: Copy, mine: Save, incoming: Save): Merge {
  const merge = mergeSaves(copy.store, mine, incoming)
  const { blocked } = merge.merged
  if (blocked === undefined) return merge
  throw new Failure(`${blocked} is a file on one side and a folder on the other, a conflict: rename one and save first`)
}

/** What the disk should hold of a clashing file. The clash is settled on disk, also where the copy's view has no file. */
function fileHere(copy: Copy, rules: ContentRules, { path, mine }: Clash): FileEntry | undefined {
  return inView(rules, path) || fileOnDisk(copy, path) ? mine : undefined
}

/** Writes what does not clash, and all sides of what does, and notes that the merge waits. */
function waitForPerson(
  copy: Copy,
  merged: Merged,
  clashes: (Clash & { here: FileEntry | undefined })[],
  files: Replacement[],
  merge: { incoming: string; message: string },
  links: string,
): MergeResult {
  const { store } = copy
  needPieces(copy, [
    ...files.map(file => file.hash),
    ...clashes.flatMap(({ base, mine, theirs }) => [mine?.hash, theirs?.hash, base?.hash]),
  ])
  const marks = clashes.map(({ path, here, mine, theirs }) => {
    return { path, before: here, after: marked(copy, mine, theirs) ?? mine ?? theirs }
  })
  const plan = planChanges(copy, marks)
  stopAtEdits(plan.edited)
  const beside = planChanges(copy, sidesBeside(copy, merged))
  const all = [...files, ...plan.files, ...beside.files]
  replaceFiles(copy, all, () => {
    setFact(store, 'merge', JSON.stringify(merge))
    setFact(store, 'links', links)
    for (const [path, after] of merged.edits) {
      stageFile(copy, path, after && { ...after, executable: after.executable === true }, {
        id: after?.id,
        merged: true,
      })
    }
    for (const clash of clashes) keepClash(store, clash)
  })
  return { save: undefined, clashes: clashes.length }
}

/**
 * The files that lie beside clashing ones while a merge waits. Where the project has a file of that name, or the name is
 * longer than a disk takes, none does.
 */
function sidesBeside(copy: Copy, merged: Merged): FileChange[] {
  const { files } = positionOf(copy).save!
  const sides = merged.clashes.flatMap(({ path, base, mine, theirs }) =>
    [base, mine, theirs].map((after, at) => ({ path: path + SIDECARS[at], before: undefined, after })),
  )
  const fits = (path: string) => Buffer.byteLength(path.slice(path.lastIndexOf('/') + 1)) <= LONGEST_NAME
  return sides.filter(
    ({ path, after }) => after && fits(path) && !merged.edits.has(path) && !fileAt(copy.store, files, path),
  )
}

/** Both sides of a text in one file, between the marks that people and tools know. */
function marked(copy: Copy, mine: FileEntry | undefined, theirs: FileEntry | undefined): FileEntry | undefined {
  const [ours, other] = [mine, theirs].map(side => textOfFile(savedSide(copy, side)))
  if (ours === undefined || other === undefined) return undefined
  const lines = (text: string) => (text === '' || text.endsWith('\n') ? text : `${text}\n`)
  const bytes = Buffer.from(`<<<<<<< mine\n${lines(ours)}=======\n${lines(other)}>>>>>>> theirs\n`)
  const mark = (mine ?? theirs)?.executable ? { executable: true as const } : {}
  return { hash: keepBytes(copy.store, bytes), id: '', size: bytes.length, ...mark }
}

/** Drops a waiting merge: every file that it changed is again that of the copy's save. */
export function abortMerge(copy: Copy): void {
  const merge = waitingMerge(copy)
  const mine = positionOf(copy).save
  if (!merge || !mine) throw new Failure('no merge waits here')
  const { merged } = mergeHere(copy, mine, needSave(copy.store, merge.incoming))
  const clashes = merged.clashes.map(clash => clash.path)
  const rules = contentRules(copy)
  const changed = [...merged.edits.keys()].filter(path => inView(rules, path))
  const beside = sidesBeside(copy, merged).map(({ path, after }) => ({ path, before: after, after: undefined }))
  const files = [...changed, ...clashes]
    .flatMap(path => restoring(copy, path, fileAt(copy.store, mine.files, path)))
    .concat(planChanges(copy, beside).files)
  replaceFiles(copy, files, () => forgetStaged(copy))
}
