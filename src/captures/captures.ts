import { localTime } from '../base/times.ts'
import { binBlob, binnedBlobs, bringBackBlob, deleteBinnedBlob } from './blob-files.ts'
import { getDb } from './database.ts'

/** A picture of the screen or a colour, as the page keeps it. */
export type Capture = {
  id: number
  uuid: string
  /** "pick", "snap", "snip" or "extract". */
  type: string
  createdAt: number
  thumbnail: Uint8Array | null
  /** Set when there is an image file. */
  blobPath: string | null
  width: number | null
  height: number | null
  colorHex: string | null
  paletteJson: string | null
  annotations: string | null
  /** 1 for captures that nobody but the person removes. */
  pinned: number
  label: string | null
  sourceApp: string | null
}
type CapturePage = { items: Capture[]; total: number; hasMore: boolean }

const COLUMNS: Record<Exclude<keyof Capture, 'id' | 'uuid'>, string> = {
  type: 'type',
  createdAt: 'created_at',
  thumbnail: 'thumbnail',
  blobPath: 'blob_path',
  width: 'width',
  height: 'height',
  colorHex: 'color_hex',
  paletteJson: 'palette_json',
  annotations: 'annotations',
  pinned: 'pinned',
  label: 'label',
  sourceApp: 'source_app',
}
const ALL = `id, uuid, ${Object.entries(COLUMNS).map(([field, column]) => `${column} as ${field}`)}`

/** What the page may set; anything else that it names is left out. */
type CaptureFields = Partial<Record<keyof typeof COLUMNS, unknown>>

/**
 * The newest before a time, about `limit` of them: those of one moment stay together, since the next page begins before
 * the time of the last.
 */
export function paginateCaptures({
  type,
  cursor,
  limit,
}: {
  type?: string
  cursor: number
  limit: number
}): CapturePage {
  // Without a condition SQLite knows the count at once.
  const all = type === undefined ? 'from captures' : 'from captures where type = @type'
  const older = `${all} ${type === undefined ? 'where' : 'and'} created_at < @cursor`
  const read = (what: string, given: object = {}) =>
    getDb()
      .prepare(`select ${what}`)
      .bind({ type, cursor, ...given })
  const last = read(`created_at ${older} order by created_at desc limit 1 offset @limit - 1`, { limit }).pluck().get()
  const items = read(`${ALL} ${older} and created_at >= @last order by created_at desc, id desc`, {
    last: last ?? Number.MIN_SAFE_INTEGER,
  }).all() as Capture[]
  const hasMore = last !== undefined && read(`1 ${older} limit 1`, { cursor: last }).get() !== undefined
  return { items, total: read(`count(*) ${all}`).pluck().get() as number, hasMore }
}

export function getCaptureByUuid(uuid: string): Capture | null {
  return (getDb().prepare(`select ${ALL} from captures where uuid = ?`).get(uuid) as Capture | undefined) ?? null
}

/** All of them, the first stored first, one by one: images may be stored and removed meanwhile. */
export function* everyCapture(): Generator<Capture> {
  for (let id = 0; ; ) {
    const next = getDb().prepare(`select ${ALL} from captures where id > ? order by id limit 1`).get(id)
    if (!next) return
    yield next as Capture
    id = (next as Capture).id
  }
}

export function insertCapture(uuid: string, fields: CaptureFields): { id: number; uuid: string } {
  const given = settable({ ...fields, createdAt: fields.createdAt ?? Date.now() }).filter(([, value]) => value !== null)
  const columns = ['uuid', ...given.map(([column]) => column)]
  const sql = `insert into captures (${columns}) values (${columns.map(() => '?')})`
  const { lastInsertRowid } = getDb()
    .prepare(sql)
    .run(uuid, ...given.map(([, value]) => value))
  return { id: Number(lastInsertRowid), uuid }
}

export function updateCapture(uuid: string, fields: CaptureFields): void {
  const given = settable(fields)
  if (given.length === 0) return
  const sql = `update captures set ${given.map(([column]) => `${column} = ?`)} where uuid = ?`
  getDb()
    .prepare(sql)
    .run(...given.map(([, value]) => value), uuid)
}

function settable(fields: CaptureFields): [column: string, value: unknown][] {
  return Object.entries(COLUMNS).flatMap(([field, column]) => {
    const value = fields[field as keyof CaptureFields]
    return value === undefined ? [] : [[column, value]]
  })
}

/** Puts captures into the bin with their image files, and answers how many there were. */
export function bulkDeleteCaptures(uuids: string[]): number {
  const keep = getDb().prepare('insert into binned select *, ? from captures where uuid = ?')
  const remove = getDb().prepare('delete from captures where uuid = ? returning uuid, blob_path as blobPath')
  const gone = getDb().transaction(() =>
    uuids.flatMap(uuid => {
      keep.run(Date.now(), uuid)
      return remove.all(uuid)
    }),
  )() as Capture[]
  for (const { uuid, blobPath } of gone) if (blobPath) binBlob(uuid)
  return gone.length
}

/** Whatever a page deletes can be brought back for a week. */
const BIN_MS = 7 * 24 * 3_600_000

/** How many captures lie in the bin, or have their image there. */
export function countBinned(): number {
  const rows = getDb().prepare('select uuid from binned').pluck().all() as string[]
  return new Set([...rows, ...binnedBlobs().filter(hasImage)]).size
}

/** Empties the bin back into the library. */
export function bringBackCaptures(): void {
  const columns = `id, uuid, ${Object.values(COLUMNS)}`
  getDb().transaction(() => {
    getDb().exec(`insert or ignore into captures (${columns}) select ${columns} from binned; delete from binned`)
  })()
  for (const uuid of binnedBlobs().filter(hasImage)) bringBackBlob(uuid)
}

export function dropOldBinned(): void {
  const before = Date.now() - BIN_MS
  getDb().prepare('delete from binned where binned_at < ?').run(before)
  for (const uuid of binnedBlobs(before)) deleteBinnedBlob(uuid)
}

/** Answers whether it is pinned now. */
export function togglePinCapture(uuid: string): boolean {
  return (
    getDb().prepare('update captures set pinned = (pinned = 0) where uuid = ? returning pinned').pluck().get(uuid) === 1
  )
}

/** The days with captures, the last one first. The database's own calendar would take a look at each capture. */
export function getCaptureDateMarkers(from: number, to: number): { day: string; count: number }[] {
  const newest = getDb()
    .prepare('select max(created_at) from captures where created_at >= ? and created_at < ?')
    .pluck()
  const count = getDb().prepare('select count(*) from captures where created_at >= ? and created_at < ?').pluck()
  const days: { day: string; count: number }[] = []
  for (let end = to; ; ) {
    const at = newest.get(from, end) as number | null
    if (at === null) return days
    const midnight = new Date(at)
    midnight.setHours(0, 0, 0, 0)
    const start = Math.max(from, midnight.getTime())
    days.push({ day: localTime(midnight.getTime()).slice(0, 10), count: count.get(start, end) as number })
    end = start
  }
}

export function hasImage(uuid: string): boolean {
  return getDb().prepare('select 1 from captures where uuid = ? and blob_path is not null').get(uuid) !== undefined
}
