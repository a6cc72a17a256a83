import { type Store, sql } from './database.ts'
import { editList, filesBelow, folderAt } from './file-lists.ts'
import { hashOf } from './hashes.ts'

/** One save. It never changes; its id is the hash of all it says. */
export type Save = {
  id: string
  number: number
  /** None, or the older save of its line, then the save merged in. */
  parents: string[]
  /** The branch that it was made on. */
  branch: string
  /** The hash of its file list. */
  files: string
  links: Link[]
  metadata: [key: string, value: string | number][]
}

/** A folder that another project fills. */
export type Link = { path: string; project: string; source: string; branch: string; pin?: string }

/** What is said where a save would be named and there is none. */
export const NO_SAVE = '0'.repeat(64)

type SaveRow = { id: string; record: string }

/** Makes and keeps a save; the number follows its first parent's. */
export function makeSave(store: Store, parts: Omit<Save, 'id' | 'number'>): Save {
  const first = parts.parents[0]
  const number = first === undefined ? 1 : needSave(store, first).number + 1
  return keepSaveText(store, recordOf({ ...parts, files: withoutLinked(store, parts), number }))
}

/** A save's files without those in folders that other projects fill: a new copy would get the files of both there. */
function withoutLinked(store: Store, { files, links }: Pick<Save, 'files' | 'links'>): string {
  const gone = links.flatMap(({ path }) => {
    const folder = folderAt(store, files, path)
    return folder ? [...filesBelow(store, folder.list, `${path}/`)] : []
  })
  return gone.length === 0 ? files : editList(store, files, new Map(gone.map(([path]) => [path, undefined])))
}

/** The one way to write a save down: its id is the hash of this text. */
export function recordOf(save: Omit<Save, 'id'>): string {
  const { number, parents, branch, files, links, metadata } = save
  return JSON.stringify({ number, parents, branch, files, links, metadata })
}

/** Keeps a save in its own text, as it travels between stores. */
export function keepSaveText(store: Store, record: string): Save {
  const save = parseSave(hashOf(record), record)
  const [parent = null, other = null] = save.parents
  sql(store, 'insert or replace into save values (?, ?, ?, ?, ?, ?, ?)').run(
    save.id,
    save.number,
    parent,
    other,
    save.branch,
    save.files,
    record,
  )
  return save
}

export function parseSave(id: string, record: string): Save {
  return { id, ...(JSON.parse(record) as Omit<Save, 'id'>) }
}

export function saveText(store: Store, id: string): string | undefined {
  return sql<SaveRow>(store, 'select record from save where id = ?').get(id)?.record
}

/** A save; none where the disk has damaged it. */
export function getSave(store: Store, id: string): Save | undefined {
  const record = saveText(store, id)
  return record === undefined || hashOf(record) !== id ? undefined : parseSave(id, record)
}

export class SaveNotHere extends Error {
  constructor(readonly save: string) {
    super(`the save ${save} is not here`)
  }
}

export function needSave(store: Store, id: string): Save {
  const save = getSave(store, id)
  if (!save) throw new SaveNotHere(id)
  return save
}

/** The saves whose id begins with these digits; two when the digits are not enough. */
export function savesByPrefix(store: Store, digits: string): Save[] {
  return sql<SaveRow>(store, 'select id, record from save where id >= ? and id < ? limit 2')
    .all(digits, `${digits}g`)
    .map(row => parseSave(row.id, row.record))
}

/** A save and its first parents, newest first. */
export function* line(store: Store, from: string | undefined): Generator<Save> {
  for (const kept of keptLine(store, from, 256)) yield parseSave(kept.id, kept.record)
}

/** A save as the store holds it, in its own text. */
export type KeptSave = { id: string; number: number; parent: string | null; record: string }

const KEPT = 'select id, number, parent, record from save'

/** The same line with each save in its own text; `ahead` tells how many the caller expects to take. */
export function* keptLine(store: Store, from: string | undefined, ahead: number): Generator<KeptSave> {
  let near = new Map<string, KeptSave>()
  for (let id: string | null = from ?? null; id !== null; ) {
    const save: KeptSave | undefined = near.get(id) ?? sql<KeptSave>(store, `${KEPT} where id = ?`).get(id)
    if (!save) throw new SaveNotHere(id)
    yield save
    id = save.parent
    if (id !== null && !near.has(id)) near = keptBelow(store, save.number, ahead)
  }
}

/** The saves with the numbers just below this one. The store holds them side by side, which ids would scatter. */
function keptBelow(store: Store, number: number, count: number): Map<string, KeptSave> {
  const rows = sql<KeptSave>(store, `${KEPT} where number < ? and number >= ?`).all(number, number - count)
  return new Map(rows.map(row => [row.id, row]))
}

/** The save of this number on the line that ends at `from`. */
export function saveByNumber(store: Store, from: string | undefined, number: number): Save | undefined {
  const found = sql<{ id: string }>(
    store,
    `with recursive line (id, number, parent) as (
       select id, number, parent from save where id = ?
       union
       select save.id, save.number, save.parent from line join save on save.id = line.parent where line.number > ?
     ) select id from line where number = ?`,
  ).get(from ?? null, number, number)
  return found && needSave(store, found.id)
}

/** Whether `head` is `save` or has it among its ancestors, through both parents. */
export function holds(store: Store, head: string | undefined, save: string): boolean {
  if (head === undefined) return false
  if (head === save || isOnLine(store, head, save)) return true
  return !isOnLine(store, save, head) && ancestors(store, head).has(save)
}

/** Mostly one of two saves has grown out of the other, which is known without going through the whole history. */
function isOnLine(store: Store, from: string, older: string): boolean {
  const kept = sql<{ number: number }>(store, 'select number from save where id = ?').get(older)
  return kept !== undefined && saveByNumber(store, from, kept.number)?.id === older
}

/** A save and all saves before it, through both parents. */
function ancestors(store: Store, head: string): Set<string> {
  const rows = sql<{ id: string }>(
    store,
    `with recursive older (id) as (
       select ?
       union
       select parent from older join save using (id) where parent is not null
       union
       select other from older join save using (id) where other is not null
     ) select id from older`,
  ).all(head)
  return new Set(rows.map(row => row.id))
}

/** What `head` holds and `known` does not, oldest first. */
export function savesBeyond(store: Store, head: string, known: Iterable<string | undefined>): Save[] {
  const seen = new Set<string>()
  for (const id of known)
    if (id !== undefined && getSave(store, id)) for (const older of ancestors(store, id)) seen.add(older)
  const found: Save[] = []
  const visit: { id: string; done: boolean }[] = [{ id: head, done: false }]
  const entered = new Set<string>()
  while (visit.length > 0) {
    const at = visit.pop()!
    if (at.done) {
      found.push(needSave(store, at.id))
      continue
    }
    if (seen.has(at.id) || entered.has(at.id)) continue
    entered.add(at.id)
    visit.push({ id: at.id, done: true })
    for (const parent of needSave(store, at.id).parents) visit.push({ id: parent, done: false })
  }
  return found
}

/** The newest save that both hold: what a merge compares both sides with. */
export function commonSave(store: Store, a: string, b: string): Save | undefined {
  const [left, right] = [ancestors(store, a), ancestors(store, b)]
  const common = [...left].filter(id => right.has(id)).map(id => needSave(store, id))
  const older = new Set(common.flatMap(save => save.parents))
  return common.filter(save => !older.has(save.id)).sort((x, y) => y.number - x.number || (x.id < y.id ? -1 : 1))[0]
}

export function metadataOf(save: Save, key: string): string | number | undefined {
  return save.metadata.find(([name]) => name === key)?.[1]
}
