import { type Store, sql } from './database.ts'
import { hashOf } from './hashes.ts'
import { pack, unpack } from './packing.ts'

/** A line of a file list: with `id` a file, without it a folder. */
export type Row = [name: string, hash: string, size: number, id?: string, executable?: 1]

/** What one list has other than the one it is based on. Saves change few files, and a folder may hold very many. */
type Edits = [gone: string[], rows: Row[]]
type Kept = { entries: string | Buffer; size: number | null; base: string | null }

/** The hash of `[]`. */
export const EMPTY_LIST = '4f53cda18c2baa0c0354bb5f9a3ecbe5ed12ab4d8e11ba873c2f11161202b945'

/** A list is read through as many others at most. */
const MOST_BASES = 20
const MOST_BYTES = 512 * 1024 * 1024

export class ListNotHere extends Error {
  constructor(readonly hash: string) {
    super(`the file list ${hash} is not here`)
  }
}

export function hasList(store: Store, hash: string): boolean {
  return hash === EMPTY_LIST || sql(store, 'select 1 from list where hash = ?').get(hash) !== undefined
}

/** The rows of lists that were read before, so that one based on them takes its own edits alone. */
type Near = (hash: string) => Row[] | undefined

export function readRows(store: Store, hash: string, near: Near = () => undefined): Row[] {
  const edits: Edits[] = []
  let rows: Row[] | undefined
  for (let at = hash; !rows; ) {
    rows = at === EMPTY_LIST ? [] : near(at)
    if (rows) break
    const kept = sql<Kept>(store, 'select entries, size, base from list where hash = ?').get(at)
    if (!kept || edits.length > MOST_BASES) throw new ListNotHere(hash)
    const read: unknown = JSON.parse(textOf(kept))
    if (kept.base === null) rows = read as Row[]
    else {
      edits.push(read as Edits)
      at = kept.base
    }
  }
  return edits.length === 0 ? rows : edited(rows, edits.reverse())
}

function textOf({ entries, size }: Kept): string {
  return typeof entries === 'string' ? entries : unpack({ bytes: entries, size }, MOST_BYTES).toString()
}

function edited(rows: Row[], edits: Edits[]): Row[] {
  const byName = new Map(rows.map(row => [row[0], row]))
  for (const [gone, changed] of edits) {
    for (const name of gone) byName.delete(name)
    for (const row of changed) byName.set(row[0], row)
  }
  return [...byName.values()].sort(byRowName)
}

export function byRowName(a: Row, b: Row): number {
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
  const keep = sql(store, 'insert into list (hash, entries, size, base) values (?, ?, ?, ?)')
  keep.run(hash, bytes, size, edits && base !== undefined ? base : null)
  return hash
}

/** Through how many others a list is read, as far as that matters: lists of somebody's making may be based on each other. */
function basesOf(store: Store, hash: string): number {
  const baseOf = sql<{ base: string | null }>(store, 'select base from list where hash = ?')
  let bases = 0
  for (let base = baseOf.get(hash)?.base; base && bases < MOST_BASES; bases++) base = baseOf.get(base)?.base
  return bases
}

function editsSince(older: Row[], rows: Row[]): Edits | undefined {
  const left = new Map(older.map(row => [row[0], row]))
  const changed: Row[] = []
  for (const row of rows) {
    const before = left.get(row[0])
    left.delete(row[0])
    if (!before || row.some((field, at) => field !== before[at]) || row.length !== before.length) changed.push(row)
  }
  return (changed.length + left.size) * 3 < rows.length ? [[...left.keys()], changed] : undefined
}
