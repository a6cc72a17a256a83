/*
 * Compares two saves, lists what one save changed, and keeps key-value marks for the next save.
 * Both listings run under `readCopy` and take the same path: find the saves, compare their file
 * lists, name the changes, then emit one record per change, with a plain line besides when the
 * output is not JSON. The mark verbs run under `changeCopy` and share the store's `marks` fact, a
 * JSON list of pairs.
 */
import { atomically, fact, setFact } from '../../store/database.ts'
import { compareLists, EMPTY_LIST, nameChanges, sameFile } from '../../store/file-lists.ts'
import { needSave } from '../../store/saves.ts'
import type { Copy } from '../copy.ts'
import { findSave } from '../find-save.ts'
import { Failure } from '../output/failure.ts'
import type { Run } from '../run.ts'
import { changeCopy, readCopy } from '../with-copy.ts'

export async function revision(run: Run): Promise<void> {
  const [what, how] = run.call.words
  if (what === 'diff') await readCopy(run, copy => diff(run, copy))
  else if (what === 'info') await readCopy(run, copy => info(run, copy))
  else if (what === 'metadata' && how === 'set') await changeCopy(run, copy => setMarks(run, copy))
  else if (what === 'metadata' && how === 'clear') await changeCopy(run, clearMarks)
  else throw new Failure(`kelm has no verb "revision ${what ?? ''}"`)
}

/** What differs between two saves. */
function diff({ call, out }: Run, copy: Copy): void {
  const before = findSave(copy, call.words[1] ?? '')
  const after = findSave(copy, call.values.get('--target') ?? '@LATEST')
  for (const change of nameChanges(compareLists(copy.store, before.files, after.files))) {
    const { path, action, from = '' } = change
    if (!out.json) out.line(`${action} ${path}`)
    // A side that does not exist gives an empty address: an added file has no old one, a deleted
    // file no new one.
    out.record('revisionDiffFile', {
      path,
      action,
      fromPath: from,
      oldAddress: change.before ? `${change.before.hash}-${change.before.id}` : '',
      newAddress: change.after ? `${change.after.hash}-${change.after.id}` : '',
      oldIsFile: change.before !== undefined,
      newIsFile: change.after !== undefined,
      ...(action === 'move' && { onlyMoved: sameFile(change.before!, change.after!) }),
    })
  }
}

/** What a save changed against the one before it. */
function info({ call, out }: Run, copy: Copy): void {
  const save = findSave(copy, call.values.get('--delta') ?? call.words[1] ?? '@LATEST')
  const parent = save.parents[0]
  // A merge is compared with its first parent alone, and a save without parents with the empty
  // list.
  const before = parent === undefined ? EMPTY_LIST : needSave(copy.store, parent).files
  for (const { path, action, after } of nameChanges(compareLists(copy.store, before, save.files))) {
    if (!out.json) out.line(`${action} ${path}`)
    out.record('revisionInfoDelta', {
      path,
      action,
      size: after?.size ?? 0,
      flagFile: true,
      flagModify: action === 'modify',
    })
  }
}

type Marks = [key: string, value: string][]

/** Marks wait for the next save, which takes them along. */
function setMarks({ call }: Run, copy: Copy): void {
  const words = call.words.slice(2)
  // `metadata set a 1 b 2` leaves four words, so two pairs; an odd count is refused before the
  // store is touched.
  if (words.length === 0 || words.length % 2 !== 0) throw new Failure('marks come in pairs: a key and its value')
  atomically(copy.store, () => {
    // Earlier marks survive and a repeated key takes the new value: stored `a=1` with words `a 2 b
    // 3` becomes `a=2, b=3`.
    const marks = new Map(JSON.parse(fact(copy.store, 'marks') ?? '[]') as Marks)
    for (let at = 0; at < words.length; at += 2) marks.set(words[at]!, words[at + 1]!)
    setFact(copy.store, 'marks', JSON.stringify([...marks]))
  })
}

function clearMarks(copy: Copy): void {
  atomically(copy.store, () => setFact(copy.store, 'marks', undefined))
}
