import { isHash, isId } from '../../src/base/ids.ts'
import { atomically, type Store } from './database.ts'
import { type FileList, keepList, listOf, listText, readList, rowsOf } from './file-lists.ts'
import { isOwnName } from './forbidden-names.ts'
import { type Frame, type FrameHead, frame } from './frames.ts'
import { EMPTY_LIST, hasList, type Row } from './list-rows.ts'
import { getSave, keepSaveText, needSave, recordOf, type Save, savesBeyond, saveText } from './saves.ts'

/** The records that a store with the saves `have` lacks to hold `heads`: each after all that it names. */
export function* recordFrames(store: Store, heads: string[], have: string[]): Generator<Buffer> {
  const sent = new Set<string>([EMPTY_LIST])
  for (const save of newSaves(store, heads, have)) {
    const older = save.parents.map(id => needSave(store, id).files)
    yield* listFrames(store, save.files, older, sent)
    yield frame({ kind: 'save' }, saveText(store, save.id)!)
  }
}

export function newSaves(store: Store, heads: string[], have: string[]): Save[] {
  const known = have.filter(id => getSave(store, id))
  const seen = new Set<string>()
  const found: Save[] = []
  for (const head of heads) {
    for (const save of savesBeyond(store, head, known)) {
      if (!seen.has(save.id)) found.push(save)
      seen.add(save.id)
    }
  }
  return found
}

/** Lists that differ from those of the parents at the same place; what is below comes first. */
function* listFrames(store: Store, hash: string, older: string[], sent: Set<string>): Generator<Buffer> {
  if (sent.has(hash) || older.includes(hash)) return
  const parents = older.map(parent => readList(store, parent))
  for (const [name, folder] of readList(store, hash).folders) {
    const below = parents.flatMap(parent => parent.folders.get(name)?.list ?? [])
    yield* listFrames(store, folder.list, below, sent)
  }
  sent.add(hash)
  const [base] = older
  yield frame({ kind: 'list', ...(base === undefined ? {} : { base }) }, listText(store, hash))
}

/** Keeps the records that another store sends, in few transactions. Answers the saves among them. */
export async function takeRecords(store: Store, frames: AsyncIterable<Frame>): Promise<Save[]> {
  const saves: Save[] = []
  let waiting: Frame[] = []
  const keep = () => {
    atomically(store, () => {
      for (const { head, bytes } of waiting) {
        const save = takeRecord(store, head, bytes)
        if (save) saves.push(save)
      }
    })
    waiting = []
  }
  for await (const one of frames) if (waiting.push(one) >= 1000) keep()
  keep()
  return saves
}

/**
 * Keeps a record that came from another store, once all that it names is here. Only what this store would have written
 * itself is taken: its texts are printed as they stand, and its names become paths.
 */
export function takeRecord(store: Store, head: FrameHead, bytes: Buffer): Save | undefined {
  const text = bytes.toString()
  if (head.kind !== 'list') {
    checkSave(store, text)
    return keepSaveText(store, text)
  }
  const list = listOf(JSON.parse(text) as Row[])
  checkList(store, list)
  if (JSON.stringify(rowsOf(list)) !== text) throw new Error('a file list is written in no way that this store writes')
  keepList(store, list, head.base)
  return undefined
}

function checkList(store: Store, { files, folders }: FileList): void {
  for (const [name, { hash, id, size }] of files) {
    checkName(name)
    if (!isHash(hash) || !isId(id) || !Number.isSafeInteger(size) || size < 0 || folders.has(name))
      throw new Error(`a save describes ${JSON.stringify(name)} in no way that can be read`)
  }
  for (const [name, folder] of folders) {
    checkName(name)
    if (!hasList(store, folder.list)) throw new Error('a file list is missing')
  }
}

function checkSave(store: Store, text: string): void {
  const record = JSON.parse(text) as Omit<Save, 'id'>
  const { number, parents, branch, files, links, metadata } = record
  const isPair = ([key, value]: [unknown, unknown]) => typeof key === 'string' && /string|number/.test(typeof value)
  if (recordOf(record) !== text || parents.length > 2 || !isId(branch) || !metadata.every(isPair))
    throw new Error('a save is written in no way that this store writes')
  const older = parents.map(id => needSave(store, id))
  if (number !== (older[0]?.number ?? 0) + 1) throw new Error('a save has a number that is not its own')
  if (!hasList(store, files)) throw new Error('the file list of a save is missing')
  for (const { path, project } of links) {
    for (const name of path.split('/')) checkName(name)
    if (!isId(project)) throw new Error(`a save links ${path} to no project`)
  }
}

/** A name that a save may write: it leads nowhere else, and never into the engine's own folders. */
function checkName(name: string): void {
  const isPlain = name !== '' && name !== '.' && name !== '..' && !/[/\0]/.test(name) && !isOwnName(name)
  if (!isPlain) throw new Error(`a save names ${JSON.stringify(name)}, which no file may be called`)
}
