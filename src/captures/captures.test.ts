/*
 * Checks the captures in the database together with their image files: paging, changing, pinning,
 * deleting, bringing back, the size limit and the days of the calendar. Each test starts with a
 * library of its own, filled through the same functions that it then checks. Rows and image files
 * are kept apart and can go separately, so several tests ask for both. Times are mostly small
 * made-up numbers, as only their order matters there.
 */
import { readFileSync } from 'node:fs'
import { beforeEach, expect, test, vi } from 'vitest'
import { closesLibraries, newLibrary, openWith } from '../../test/support/capture-library.ts'
import { binBlob, getBlob, putBlob } from './blob-files.ts'
import {
  bringBackCaptures,
  bulkDeleteCaptures,
  countBinned,
  dropOldBinned,
  getCaptureByUuid,
  getCaptureDateMarkers,
  insertCapture,
  paginateCaptures,
  togglePinCapture,
  updateCapture,
} from './captures.ts'
import { getStorageStats, runEviction, storeImage } from './size-limit.ts'

let dbFile: string
closesLibraries()
beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  dbFile = newLibrary().dbFile
})

/**
 * Pages take what is older than the cursor, so this start leaves no capture out.
 */
const NEWEST = Number.MAX_SAFE_INTEGER
const add = (uuid: string, createdAt: number, type = 'snip') => insertCapture(uuid, { type, createdAt })

test('pages follow each other without a gap, also where many captures are of one moment', () => {
  // Seven captures share each moment, the last five share 1005. With a limit of 5 the first page
  // has those five, and the next has all seven of 1004: a moment is never split, even beyond the
  // limit.
  for (let n = 0; n < 40; n++) add(`capture-${n}`, 1000 + Math.floor(n / 7), n % 2 ? 'snip' : 'pick')
  const read = (type?: string) => {
    const found: string[] = []
    for (let cursor = NEWEST; ; ) {
      const { items, total, hasMore } = paginateCaptures({ type, cursor, limit: 5 })
      found.push(...items.map(({ uuid }) => uuid))
      if (!hasMore) return { found, total }
      // Going on from the last time alone is enough only because its moment was given whole;
      // otherwise the rest of it would be skipped.
      cursor = items.at(-1)!.createdAt
    }
  }
  // Within one moment the higher id comes first, so the whole order is exactly that of storing,
  // reversed.
  expect(read()).toEqual({ found: Array.from({ length: 40 }, (_, n) => `capture-${39 - n}`), total: 40 })
  expect(read('pick')).toEqual({ found: Array.from({ length: 20 }, (_, n) => `capture-${38 - 2 * n}`), total: 20 })
  expect(paginateCaptures({ type: 'snap', cursor: NEWEST, limit: 5 })).toEqual({ items: [], total: 0, hasMore: false })
})

test('a capture keeps what the page tells of it, and is found again by another run, but not without its key', () => {
  const fields = { type: 'pick', createdAt: 5, colorHex: '#ff0000', label: "it's; drop table captures", width: 3 }
  const { id } = insertCapture('capture-1', { ...fields, thumbnail: Buffer.from('small') })
  const whole = {
    ...{ id, uuid: 'capture-1', ...fields, thumbnail: Buffer.from('small'), blobPath: null, height: null },
    ...{ paletteJson: null, annotations: null, pinned: 0, sourceApp: null },
  }
  expect(getCaptureByUuid('capture-1')).toEqual(whole)
  // Null is a value and clears the thumbnail, while undefined would leave it. The id, the uuid and
  // the made-up name are not among the known columns, so they never reach the SQL.
  updateCapture('capture-1', { thumbnail: null, height: 4, id: 9, uuid: 'other', 'label = 1 --': 2 } as object)
  // With nothing to set, the update returns early; its statement would have no assignment and
  // fail.
  updateCapture('capture-1', {})
  openWith(1)
  expect(getCaptureByUuid('capture-1')).toEqual({ ...whole, thumbnail: null, height: 4 })
  const before = readFileSync(dbFile)
  // The uuid was stored as plain text, so finding it in the file would mean that the database is
  // not encrypted.
  expect(before.includes('capture-1')).toBe(false)
  expect(() => openWith(2)).toThrow(/failed to open vault.db with master key/)
  // A failed attempt with another key must leave every byte alone, or the right key could not open
  // the library afterwards.
  expect(readFileSync(dbFile).equals(before)).toBe(true)
  openWith(1)
  expect(getCaptureByUuid('capture-1')).not.toBeNull()
})

test('captures go with their images, and a pin comes and goes', async () => {
  for (const uuid of ['capture-1', 'capture-2', 'capture-3']) {
    putBlob(uuid, Buffer.from('image'))
    insertCapture(uuid, { type: 'snap', blobPath: uuid === 'capture-3' ? '' : `${uuid}.bin` })
  }
  // An unknown uuid changes no row, and no answer counts as not pinned.
  expect([togglePinCapture('capture-2'), togglePinCapture('capture-2'), togglePinCapture('none')]).toEqual([
    true,
    false,
    false,
  ])
  expect(bulkDeleteCaptures(['capture-1', 'none', 'capture-3'])).toBe(2)
  expect(['capture-1', 'capture-2', 'capture-3'].map(uuid => getBlob(uuid)?.length)).toEqual([undefined, 5, 5])
  // Each image of 5 bytes takes 33 on the disk. Two files are left although only one capture is:
  // the total follows the files, not the rows.
  expect(await getStorageStats()).toMatchObject({ totalEntries: 1, byType: { 'capture:snap': 1 }, blobBytes: 2 * 33 })
  expect(bulkDeleteCaptures([])).toBe(0)
})

test('what was deleted can be brought back for a week, with its image, whichever way it went', async () => {
  const uuids = ['capture-1', 'capture-2', 'capture-3', 'capture-4']
  for (const [n, uuid] of uuids.entries()) {
    putBlob(uuid, Buffer.from('image'))
    insertCapture(uuid, { type: 'snap', label: uuid, createdAt: n, blobPath: `${uuid}.bin` })
  }
  bulkDeleteCaptures(['capture-1'])
  // Only the image goes here; the capture stays in its table until the limit removes it.
  binBlob('capture-2')
  // The limit was set so low that all goes.
  await runEviction({ blobCapBytes: 0, dbCapBytes: -1, policy: 'evict' })
  expect([getBlob('capture-4'), await getStorageStats()]).toMatchObject([null, { totalEntries: 0, blobBytes: 0 }])
  // A capture whose row and image are both in the bin counts once.
  expect(countBinned()).toBe(4)
  // The rows come back before the images, because an image is only fetched for a capture that is
  // in the table again.
  bringBackCaptures()
  expect(uuids.map(uuid => [getCaptureByUuid(uuid)?.label, getBlob(uuid)?.toString()])).toEqual(
    uuids.map(uuid => [uuid, 'image']),
  )
  expect(countBinned()).toBe(0)
  bulkDeleteCaptures(['capture-1'])
  // One day past the week that the bin keeps things. Only the clock is moved; the capture was
  // binned at the real time.
  vi.setSystemTime(Date.now() + 8 * 24 * 3_600_000)
  dropOldBinned()
  expect(countBinned()).toBe(0)
  vi.useRealTimers()
})

test.each([
  ['strict', 'leaves out the newest', ['capture-1', 'capture-2', 'capture-3']],
  ['evict', 'puts as many old ones away as the new ones need', ['capture-3', 'capture-4', 'capture-5']],
])('%s %s, also when several arrive at once', async (policy, _, left) => {
  const uuids = [1, 2, 3, 4, 5].map(n => `capture-${n}`)
  for (const [n, uuid] of uuids.entries()) add(uuid, n)
  const store = (uuid: string) => {
    updateCapture(uuid, { blobPath: `${uuid}.bin` })
    // Each file takes 72 + 28 = 100 bytes, so exactly three fit into 300.
    return storeImage(uuid, Buffer.alloc(72), { blobCapBytes: 300, dbCapBytes: -1, policy })
  }
  await store(uuids[0]!)
  // The other four start together, so each must reckon with those still under way. A refusal must
  // not end the waiting for the rest.
  await Promise.allSettled(uuids.slice(1).map(store))
  expect(uuids.filter(uuid => getBlob(uuid))).toEqual(left)
})

test('days are those of the calendar here, also when the clocks change', () => {
  // On 29 March 2026 the clocks here go forward and the day has 23 hours, so stepping back by 24
  // would miss its midnight.
  vi.stubEnv('TZ', 'Europe/Berlin')
  const at = (text: string) => new Date(text).getTime()
  const times = ['2026-03-28T23:59:59', '2026-03-29T00:00:00', '2026-03-29T23:59:59.999', '2026-03-30T00:00:00']
  for (const time of times) add(`at ${time}`, at(time))
  // The end is not included: the capture at midnight of the 30th is left out, while both edges of
  // the 29th count.
  expect(getCaptureDateMarkers(at('2026-03-28T00:00'), at('2026-03-30T00:00'))).toEqual([
    { day: '2026-03-29', count: 2 },
    { day: '2026-03-28', count: 1 },
  ])
  // The start lies within a day. That day keeps its name, but only its capture after noon is
  // counted.
  expect(getCaptureDateMarkers(at('2026-03-29T12:00'), NEWEST)).toEqual([
    { day: '2026-03-30', count: 1 },
    { day: '2026-03-29', count: 1 },
  ])
  vi.unstubAllEnvs()
})
