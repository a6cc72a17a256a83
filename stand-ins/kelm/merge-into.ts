import { setFact } from '../store/database.ts'
import { EMPTY_LIST, editList, type FileChange, type FileEntry, fileAt } from '../store/file-lists.ts'
import { type Merged, mergeLinks, mergeLists } from '../store/merge-lists.ts'
import { keepBytes } from '../store/pieces.ts'
import { commonSave, makeSave, metadataOf, needSave, type Save } from '../store/saves.ts'
import { withoutSettled } from '../store/settled-paths.ts'
import { keepClash, SIDECARS } from './clashes.ts'
import { contentRules, inView } from './content-rules.ts'
import type { Copy } from './copy.ts'
import { Failure } from './failure.ts'
import { needPieces } from './missing.ts'
import { forgetStaged } from './move-copy.ts'
import { planChanges, restoring, stopAtEdits } from './plan-move.ts'
import { positionOf, setPosition, waitingMerge } from './position.ts'
import { type Replacement, replaceFiles } from './replace-files.ts'
import { stageFile } from './staged.ts'
import { savedSide, textOfFile } from './text-of-file.ts'

export type MergeResult = { save: Save | undefined; clashes: string[]; files: Replacement[] }

/**
 * Merges a save into the one this copy stands on. A clean merge is saved at once; with a clash nothing is saved, and
 * the merge waits in the folder for the next save.
 */
export function mergeInto(copy: Copy, incoming: Save, message: string, author?: string): MergeResult {
  const mine = positionOf(copy).save!
  const merged = mergeSaves(copy, mine, incoming)
  const rules = contentRules(copy)
  const changes: FileChange[] = []
  for (const [path, after] of merged.edits) {
    if (inView(rules, path)) changes.push({ path, before: fileAt(copy.store, mine.files, path), after })
  }
  const clashing = merged.clashes.map(({ path, mine }) => ({ path, before: mine, after: mine }))
  const plan = planChanges(copy, changes)
  stopAtEdits([...plan.edited, ...planChanges(copy, clashing).edited])
  if (merged.clashes.length > 0) return waitForPerson(copy, merged, plan.files, { incoming: incoming.id, message })
  needPieces(
    copy,
    plan.files.map(file => file.hash),
  )
  let save: Save | undefined
  replaceFiles(copy, plan.files, () => {
    save = saveMerge(copy, mine, incoming, merged, message, author)
  })
  return { save, clashes: [], files: plan.files }
}

function mergeSaves(copy: Copy, mine: Save, incoming: Save): Merged {
  const base = commonSave(copy.store, mine.id, incoming.id)
  const merged = mergeLists(copy.store, base?.files ?? EMPTY_LIST, mine.files, incoming.files)
  if (merged.blocked !== undefined) {
    throw new Failure(
      `${merged.blocked} is a file on one side and a folder on the other, a conflict: rename one and save first`,
    )
  }
  return withoutSettled(copy.store, merged, mine.id, incoming.id)
}

function saveMerge(copy: Copy, mine: Save, incoming: Save, merged: Merged, message: string, author?: string): Save {
  const { branch } = positionOf(copy)
  const base = commonSave(copy.store, mine.id, incoming.id)
  const by = author ?? metadataOf(mine, 'created-by')
  const save = makeSave(copy.store, {
    parents: [mine.id, incoming.id],
    branch: branch.id,
    files: editList(copy.store, mine.files, merged.edits),
    links: mergeLinks(base?.links ?? [], mine.links, incoming.links),
    metadata: [
      ...(by === undefined ? [] : [['created-by', by] as [string, string | number]]),
      ['message', message],
      ['timestamp', Date.now()],
      ['branch', branch.id],
    ],
  })
  setPosition(copy, { ...branch, latest: save.id }, save.id)
  return save
}

/** Writes what does not clash, and all sides of what does, and notes that the merge waits. */
function waitForPerson(
  copy: Copy,
  merged: Merged,
  files: Replacement[],
  merge: { incoming: string; message: string },
): MergeResult {
  const { store } = copy
  needPieces(copy, [
    ...files.map(file => file.hash),
    ...merged.clashes.flatMap(({ base, mine, theirs }) => [mine?.hash, theirs?.hash, base?.hash]),
  ])
  const marks = merged.clashes.map(({ path, mine, theirs }) => {
    return { path, before: mine, after: marked(copy, mine, theirs) ?? mine ?? theirs }
  })
  const plan = planChanges(copy, marks)
  stopAtEdits(plan.edited)
  const beside = planChanges(copy, sidesBeside(copy, merged))
  const all = [...files, ...plan.files, ...beside.files]
  replaceFiles(copy, all, () => {
    setFact(store, 'merge', JSON.stringify(merge))
    for (const [path, after] of merged.edits) {
      stageFile(copy, path, after && { ...after, executable: after.executable === true }, {
        id: after?.id,
        merged: true,
      })
    }
    for (const clash of merged.clashes) keepClash(store, clash)
  })
  return { save: undefined, clashes: merged.clashes.map(clash => clash.path), files: all }
}

/** The files that lie beside clashing ones while a merge waits. Where the project has a file of that name, none does. */
function sidesBeside(copy: Copy, merged: Merged): FileChange[] {
  const { files } = positionOf(copy).save!
  const sides = merged.clashes.flatMap(({ path, base, mine, theirs }) =>
    [base, mine, theirs].map((after, at) => ({ path: path + SIDECARS[at], before: undefined, after })),
  )
  return sides.filter(({ path, after }) => after && !merged.edits.has(path) && !fileAt(copy.store, files, path))
}

/** Both sides of a text in one file, between the marks that people and tools know. */
function marked(copy: Copy, mine: FileEntry | undefined, theirs: FileEntry | undefined): FileEntry | undefined {
  const [ours, other] = [mine, theirs].map(side => textOfFile(savedSide(copy, side)))
  if (ours === undefined || other === undefined) return undefined
  const lines = (text: string) => (text === '' || text.endsWith('\n') ? text : `${text}\n`)
  const bytes = Buffer.from(`<<<<<<< mine\n${lines(ours)}=======\n${lines(other)}>>>>>>> theirs\n`)
  return { hash: keepBytes(copy.store, bytes), id: '', size: bytes.length }
}

/** Drops a waiting merge: every file that it changed is again that of the copy's save. */
export function abortMerge(copy: Copy): void {
  const merge = waitingMerge(copy)
  const mine = positionOf(copy).save
  if (!merge || !mine) throw new Failure('no merge waits here')
  const merged = mergeSaves(copy, mine, needSave(copy.store, merge.incoming))
  const clashes = merged.clashes.map(clash => clash.path)
  const rules = contentRules(copy)
  const changed = [...merged.edits.keys()].filter(path => inView(rules, path))
  const beside = sidesBeside(copy, merged).map(({ path, after }) => ({ path, before: after, after: undefined }))
  const files = [...changed, ...clashes]
    .flatMap(path => restoring(copy, path, fileAt(copy.store, mine.files, path)))
    .concat(planChanges(copy, beside).files)
  needPieces(
    copy,
    files.map(file => file.hash),
  )
  replaceFiles(copy, files, () => forgetStaged(copy))
}
