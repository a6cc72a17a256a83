import { type Store, sql } from './database.ts'
import { hashOf } from './hashes.ts'
import { pack, unpack } from './packing.ts'

/**
 * The file list of a save: one list for each folder, each under the hash of its own text, so that saves share what did
 * not change and two saves are compared without reading what they share.
 */
export type FileList = {
  files: Map<string, FileEntry>
  folders: Map<string, FolderEntry>
  /** How many files and folders lie below, once they were counted. */
  below?: number
}
/** `id` names the file through every change and move. */
export type FileEntry = { hash: string; id: string; size: number; executable?: true }
/** `size` counts all files below. */
type FolderEntry = { list: string; size: number }

export type FileChange = { path: string; before: FileEntry | undefined; after: FileEntry | undefined }

/** Lists never change, so those read stay at hand; a resident engine asks for the same ones again and again. */
const MOST_AT_HAND = 400_000
let atHand = new Map<string, FileList>()
let namesAtHand = 0

function forgetLists(): void {
  atHand = new Map()
  namesAtHand = 0
}

export function readList(store: Store, hash: string): FileList {
  const known = atHand.get(hash)
  if (known) return known
  if (hash === EMPTY_LIST) return { files: new Map(), folders: new Map() }
  const list = listOf(readRows(store, hash, near))
  keepAtHand(hash, list)
  return list
}

function near(hash: string): Row[] | undefined {
  const list = atHand.get(hash)
  return list && rowsOf(list)
}

/** A list in its own text, which its hash is taken of. */
export function listText(store: Store, hash: string): string {
  return JSON.stringify(rowsOf(readList(store, hash)))
}

export function listOf(rows: Row[]): FileList {
  const list: FileList = { files: new Map(), folders: new Map() }
  for (const [name, hash, size, id, executable] of rows) {
    if (id === undefined) list.folders.set(name, { list: hash, size })
    else list.files.set(name, executable ? { hash, id, size, executable: true } : { hash, id, size })
  }
  return list
}

/** The one way to write a list down. */
export function rowsOf(list: FileList): Row[] {
  const rows: Row[] = []
  for (const [name, { hash, size, id, executable }] of list.files)
    rows.push(executable ? [name, hash, size, id, 1] : [name, hash, size, id])
  for (const [name, folder] of list.folders) rows.push([name, folder.list, folder.size])
  return rows.sort(byRowName)
}

/** Keeps a list, and of one like `base`, which lies here, only what differs. Answers its hash. */
export function keepList(store: Store, list: FileList, base?: string): string {
  const hash = keepRows(store, rowsOf(list), base, near)
  keepAtHand(hash, list)
  return hash
}

function keepAtHand(hash: string, list: FileList): void {
  const names = list.files.size + list.folders.size
  if (namesAtHand + names > MOST_AT_HAND) forgetLists()
  namesAtHand += names
  atHand.set(hash, list)
}

export function fileAt(store: Store, root: string, path: string): FileEntry | undefined {
  const at = path.lastIndexOf('/')
  const folder = at < 0 ? root : folderAt(store, root, path.slice(0, at))?.list
  return folder === undefined ? undefined : readList(store, folder).files.get(path.slice(at + 1))
}

export function folderAt(store: Store, root: string, path: string): FolderEntry | undefined {
  if (path === '') return { list: root, size: sizeOfList(store, root) }
  let entry: FolderEntry | undefined = { list: root, size: 0 }
  for (const name of path.split('/')) {
    if (name === '') continue
    entry = readList(store, entry.list).folders.get(name)
    if (!entry) return undefined
  }
  return entry
}

/** Every file at or below a folder, in the order of the lists. */
export function filesBelow(store: Store, root: string, prefix = ''): Generator<[path: string, file: FileEntry]> {
  checkEnd(store, root)
  return walk(store, root, prefix)
}

function* walk(store: Store, root: string, prefix: string): Generator<[path: string, file: FileEntry]> {
  const list = readList(store, root)
  for (const [name, file] of list.files) yield [prefix + name, file]
  for (const [name, folder] of list.folders) yield* walk(store, folder.list, `${prefix + name}/`)
}

/** No disk has a longer path than so many folders in one another. */
const MOST_DEEP = 2048
const MOST_BELOW = 20_000_000

/** Refuses folders that a store of somebody's making has in themselves, or over and over: nobody would see their end. */
function checkEnd(store: Store, root: string): void {
  if (countBelow(store, root, 0) > MOST_BELOW) throw new Error(ENDLESS)
}

const ENDLESS = 'these saves hold folders without end'

function countBelow(store: Store, root: string, depth: number): number {
  if (depth > MOST_DEEP) throw new Error(ENDLESS)
  const list = readList(store, root)
  if (list.below !== undefined) return list.below
  let below = list.files.size + list.folders.size
  for (const folder of list.folders.values()) below += countBelow(store, folder.list, depth + 1)
  list.below = below
  return below
}

export function sizeOfList(store: Store, root: string): number {
  return sizeOf(readList(store, root))
}

function sizeOf(list: FileList): number {
  let size = 0
  for (const entry of list.files.values()) size += entry.size
  for (const entry of list.folders.values()) size += entry.size
  return size
}

/** The list that results when each path gets its new file, or loses the one it has. */
export function editList(
  store: Store,
  root: string,
  edits: Iterable<[path: string, file: FileEntry | undefined]>,
): string {
  const tree: Edits = { files: new Map(), folders: new Map() }
  for (const [path, file] of edits) {
    let at = tree
    let from = 0
    for (let to = path.indexOf('/'); to >= 0; to = path.indexOf('/', from)) {
      const name = path.slice(from, to)
      let below = at.folders.get(name)
      if (!below) at.folders.set(name, (below = { files: new Map(), folders: new Map() }))
      at = below
      from = to + 1
    }
    at.files.set(path.slice(from), file)
  }
  return editFolder(store, root, tree).list
}

type Edits = { files: Map<string, FileEntry | undefined>; folders: Map<string, Edits> }

function editFolder(store: Store, hash: string, edits: Edits): FolderEntry {
  const before = readList(store, hash)
  const list: FileList = { files: new Map(before.files), folders: new Map(before.folders) }
  for (const [name, file] of edits.files) if (!file) list.files.delete(name)
  for (const [name, below] of edits.folders) {
    const folder = editFolder(store, list.folders.get(name)?.list ?? EMPTY_LIST, below)
    if (folder.list === EMPTY_LIST) list.folders.delete(name)
    else list.folders.set(name, folder)
  }
  for (const [name, file] of edits.files) if (file) list.files.set(name, file)
  for (const name of list.files.keys()) {
    if (list.folders.has(name)) throw new Error(`${name} cannot be a file and a folder at once`)
  }
  return { list: keepList(store, list, hash), size: sizeOf(list) }
}

/** Every path whose file differs between two lists. */
export function* compareLists(
  store: Store,
  before: string,
  after: string,
  prefix = '',
  endsSurely = false,
): Generator<FileChange> {
  if (before === after) return
  // All of it is new, or gone; of two lists only what differs is read.
  const isOne = before === EMPTY_LIST || after === EMPTY_LIST
  if (isOne && !endsSurely) checkEnd(store, before === EMPTY_LIST ? after : before)
  const [a, b] = [readList(store, before), readList(store, after)]
  for (const [name, file] of a.files) {
    const now = b.files.get(name)
    if (!now || !sameFile(file, now)) yield { path: prefix + name, before: file, after: now }
  }
  for (const [name, file] of b.files) {
    if (!a.files.has(name)) yield { path: prefix + name, before: undefined, after: file }
  }
  for (const [name, folder] of a.folders) {
    yield* compareLists(store, folder.list, b.folders.get(name)?.list ?? EMPTY_LIST, `${prefix + name}/`, isOne)
  }
  for (const [name, folder] of b.folders) {
    if (!a.folders.has(name)) yield* compareLists(store, EMPTY_LIST, folder.list, `${prefix + name}/`, isOne)
  }
}

/** Where a file lies in one list that is not at the same place in another, by its id. */
export function placeOf(store: Store, files: string, other: string, id: string): string | undefined {
  for (const { path, before } of compareLists(store, files, other)) if (before?.id === id) return path
  return undefined
}

export function sameFile(a: FileEntry, b: FileEntry): boolean {
  return a.hash === b.hash && a.id === b.id && a.executable === b.executable
}

type NamedChange = { path: string; action: ChangeAction; from?: string; before?: FileEntry; after?: FileEntry }
type ChangeAction = 'add' | 'modify' | 'delete' | 'move'

/** The same changes as people speak of them: a file that kept its id at another path has moved. */
export function nameChanges(changes: Iterable<FileChange>): NamedChange[] {
  const all = [...changes]
  const lost = new Map<string, FileChange>()
  for (const change of all)
    if (change.before && change.before.id !== change.after?.id) lost.set(change.before.id, change)
  const moved = new Set<string>()
  const named: NamedChange[] = []
  for (const { path, before, after } of all) {
    // A file that was deleted and came back has another id, and is the same to people.
    if (!after || (before && sameFile({ ...before, id: after.id }, after))) continue
    const from = before?.id === after.id ? undefined : lost.get(after.id)
    if (from && from.path !== path) {
      if (!from.after) moved.add(from.path)
      named.push({ path, action: 'move', from: from.path, before: from.before!, after })
    } else if (before) named.push({ path, action: 'modify', before, after })
    else named.push({ path, action: 'add', after })
  }
  for (const { path, before, after } of all) {
    if (!after && before && !moved.has(path)) named.push({ path, action: 'delete', before })
  }
  return named.sort((a, b) => (a.path < b.path ? -1 : 1))
}

/** A line of a file list: with `id` a file, without it a folder. */
export type Row = [name: string, hash: string, size: number, id?: string, executable?: 1]

/** What one list has other than the one it is based on. Saves change few files, and a folder may hold very many. */
type RowEdits = [gone: string[], rows: Row[]]
type Kept = { entries: string | Buffer; size: number | null; base: string | null }

/** The hash of `[]`. */
export const EMPTY_LIST = '4f53cda18c2baa0c0354bb5f9a3ecbe5ed12ab4d8e11ba873c2f11161202b945'

/** A list is read through as many others at most. */
const MOST_BASES = 20
const MOST_BYTES = 512 * 1024 * 1024

/** A list that is not here, or that the disk has damaged. */
export class ListNotHere extends Error {
  constructor(readonly hash: string) {
    super(`the file list ${hash} is not here`)
  }
}

/** Has a damaged list brought anew. One that doesn't come stays as it was. */
export async function renewList(store: Store, hash: string, bring: () => Promise<unknown>): Promise<void> {
  const kept = sql<Kept>(store, 'select entries, size, base from list where hash = ?').get(hash)
  dropList(store, hash)
  try {
    await bring()
  } finally {
    if (kept && !hasList(store, hash)) putList(store, hash, kept)
  }
}

/** So long a person waits for it. */
const MEND_MS = 5000

/**
 * Mends a damaged list that nobody else has. What a disk lets pass is mostly one wrong bit, made in memory: it is found by
 * trying. Answers whether it was.
 */
export function mendList(store: Store, hash: string): boolean {
  const kept = sql<Kept>(store, 'select entries, size, base from list where hash = ?').get(hash)
  if (!kept) return false
  const entries = Buffer.from(kept.entries as Buffer)
  const older = kept.base === null ? undefined : readRows(store, kept.base)
  const isWhole = () => {
    try {
      const text = textOf({ ...kept, entries })
      return hashOf(older ? JSON.stringify(edited(older, [JSON.parse(text) as RowEdits])) : text) === hash
    } catch {
      return false
    }
  }
  const end = Date.now() + MEND_MS
  for (let at = 0; at < entries.length && Date.now() < end; at++)
    for (let bit = 1; bit < 256; bit *= 2) {
      entries[at] = entries[at]! ^ bit
      if (isWhole()) {
        sql(store, 'update list set entries = ? where hash = ?').run(entries, hash)
        return true
      }
      entries[at] = entries[at]! ^ bit
    }
  return false
}

export function dropList(store: Store, hash: string): void {
  sql(store, 'delete from list where hash = ?').run(hash)
}

export function hasList(store: Store, hash: string): boolean {
  return hash === EMPTY_LIST || sql(store, 'select 1 from list where hash = ?').get(hash) !== undefined
}

/** The rows of lists that were read before, so that one based on them takes its own edits alone. */
type Near = (hash: string) => Row[] | undefined

export function readRows(store: Store, hash: string, near: Near = () => undefined): Row[] {
  const edits: RowEdits[] = []
  let rows: Row[] | undefined
  for (let at = hash; rows === undefined; ) {
    rows = at === EMPTY_LIST ? [] : near(at)
    if (rows) break
    const { text, read, base } = keptList(store, at)
    if (base === null) {
      if (hashOf(text) !== at) throw new ListNotHere(at)
      rows = read as Row[]
    } else {
      edits.push(read as RowEdits)
      if (edits.length > MOST_BASES) throw new ListNotHere(at)
      at = base
    }
  }
  if (edits.length === 0) return rows
  const all = edited(rows, edits.reverse())
  if (hashOf(JSON.stringify(all)) !== hash) throw new ListNotHere(damagedBelow(store, hash))
  return all
}

function keptList(store: Store, hash: string): { text: string; read: unknown; base: string | null } {
  const kept = sql<Kept>(store, 'select entries, size, base from list where hash = ?').get(hash)
  try {
    if (kept) {
      const text = textOf(kept)
      return { text, read: JSON.parse(text), base: kept.base }
    }
  } catch {
    // The disk has damaged it.
  }
  throw new ListNotHere(hash)
}

/** Which of the lists that one is read through is damaged: itself, unless one below it can't be read either. */
function damagedBelow(store: Store, hash: string): string {
  const { base } = keptList(store, hash)
  if (base !== null) readRows(store, base)
  return hash
}

function textOf({ entries, size }: Kept): string {
  return typeof entries === 'string' ? entries : unpack({ bytes: entries, size }, MOST_BYTES).toString()
}

function edited(rows: Row[], edits: RowEdits[]): Row[] {
  const byName = new Map(rows.map(row => [row[0], row]))
  for (const [gone, changed] of edits) {
    for (const name of gone) byName.delete(name)
    for (const row of changed) byName.set(row[0], row)
  }
  return [...byName.values()].sort(byRowName)
}

function byRowName(a: Row, b: Row): number {
  return a[0] < b[0] ? -1 : 1
}

/** Keeps a list, given in order; of one like `base`, which lies here, only what differs. Answers its hash. */
export function keepRows(store: Store, rows: Row[], base?: string, near?: Near): string {
  const text = JSON.stringify(rows)
  const hash = hashOf(text)
  if (hasList(store, hash)) return hash
  const isBased = base !== undefined && base !== EMPTY_LIST && hasList(store, base) && basesOf(store, base) < MOST_BASES
  const edits = isBased ? editsSince(near?.(base) ?? readRows(store, base), rows) : undefined
  const { bytes, size } = pack(Buffer.from(edits ? JSON.stringify(edits) : text))
  putList(store, hash, { entries: bytes, size, base: edits && base !== undefined ? base : null })
  return hash
}

function putList(store: Store, hash: string, { entries, size, base }: Kept): void {
  sql(store, 'insert into list (hash, entries, size, base) values (?, ?, ?, ?)').run(hash, entries, size, base)
}

/** Through how many others a list is read, as far as that matters: lists of somebody's making may be based on each other. */
function basesOf(store: Store, hash: string): number {
  const baseOf = sql<{ base: string | null }>(store, 'select base from list where hash = ?')
  let bases = 0
  for (let base = baseOf.get(hash)?.base; base && bases < MOST_BASES; bases++) base = baseOf.get(base)?.base
  return bases
}

function editsSince(older: Row[], rows: Row[]): RowEdits | undefined {
  const left = new Map(older.map(row => [row[0], row]))
  const changed: Row[] = []
  for (const row of rows) {
    const before = left.get(row[0])
    left.delete(row[0])
    if (!before || row.some((field, at) => field !== before[at]) || row.length !== before.length) changed.push(row)
  }
  return (changed.length + left.size) * 3 < rows.length ? [[...left.keys()], changed] : undefined
}
