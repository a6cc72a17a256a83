import type { Store } from './database.ts'
import { EMPTY_LIST, type FileEntry, hasList, keepListText, listText, parseList, readList } from './file-lists.ts'
import { type FrameHead, frame } from './frames.ts'
import { getSave, keepSaveText, needSave, type Save, savesBeyond, saveText } from './saves.ts'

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
  yield frame({ kind: 'list' }, listText(store, hash))
}

/** Keeps a record that came from another store, once all that it names is here. */
export function takeRecord(store: Store, head: FrameHead, bytes: Buffer): Save | undefined {
  const text = bytes.toString()
  if (head.kind === 'list') {
    const list = parseList(text)
    for (const name of [...list.files.keys(), ...list.folders.keys()]) checkName(name)
    for (const [name, file] of list.files) checkFile(name, file)
    for (const folder of list.folders.values())
      if (!hasList(store, folder.list)) throw new Error('a file list is missing')
    keepListText(store, text)
    return undefined
  }
  const record = JSON.parse(text) as Omit<Save, 'id'>
  const parents = record.parents.map(id => needSave(store, id))
  if (record.number !== (parents[0]?.number ?? 0) + 1) throw new Error('a save has a number that is not its own')
  if (!hasList(store, record.files)) throw new Error('the file list of a save is missing')
  for (const link of record.links) for (const name of link.path.split('/')) checkName(name)
  return keepSaveText(store, text)
}

/** A name that a save may write: it leads nowhere else, and never into the engine's own folders. */
function checkName(name: string): void {
  const isPlain = name !== '' && name !== '.' && name !== '..' && !/[/\0]/.test(name) && !/^\.(quarn|kelm)$/i.test(name)
  if (!isPlain || (process.platform === 'win32' && /[\\:]/.test(name))) {
    throw new Error(`a save names ${JSON.stringify(name)}, which no file may be called`)
  }
}

function checkFile(name: string, file: FileEntry): void {
  if (!/^[0-9a-f]{64}$/.test(file.hash) || !/^[0-9a-f]{32}$/.test(file.id) || !(file.size >= 0)) {
    throw new Error(`a save describes ${JSON.stringify(name)} in no way that can be read`)
  }
}
