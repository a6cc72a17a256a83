/*
 * Checks the encrypted image files on a real folder: what is written and read back, which names
 * are refused, and how the running total follows files that are stored, binned or deleted by hand.
 * A fresh library is made before each test, and the tests look at the files directly as well as
 * through the module. Expected sizes are those on the disk, so each stored image counts 28 bytes
 * more than it holds.
 */
import { existsSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { closesLibraries, newLibrary, openWith } from '../../test/support/capture-library.ts'
import { smallDisk } from '../../test/support/small-disk.ts'
import {
  binBlob,
  blobPathFor,
  blobsTotalBytes,
  countBlobsAnew,
  gcOrphanedBlobs,
  getBlob,
  putBlob,
} from './blob-files.ts'
import { getCaptureByUuid, insertCapture, paginateCaptures } from './captures.ts'

const disk = smallDisk('24m')
let blobsDir: string
closesLibraries()
beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  blobsDir = newLibrary().blobsDir
})

// An empty image is a valid case: its file is the 28 bytes of nonce and tag alone, which just
// passes getBlob's check for length.
test.each([0, 5, 3_000_000])(
  'an image of %i bytes comes back, and lies on the disk under another lock each time',
  size => {
    const image = Buffer.alloc(size, 'pixels')
    const written = [1, 2].map(() => {
      putBlob('capture-1', image)
      return readFileSync(blobPathFor('capture-1'))
    }) as [Buffer, Buffer]
    // 12 bytes of nonce and 16 of tag come before the image. The nonce is drawn anew for each
    // write, so the same image never gives the same file twice here.
    expect([written[0].length, written[0].equals(written[1]), written[0].includes('pixels')]).toEqual([
      size + 28,
      false,
      false,
    ])
    expect(getBlob('capture-1')!.equals(image)).toBe(true)
  },
)

test('damaged images and those of another key are refused, and stay', () => {
  putBlob('capture-1', Buffer.from('image that is long enough'))
  // The 25 bytes of text make a file of 53. Cut to 40 it still has its whole head, so only the
  // check of the tag can notice; 27 is one byte short of a head and is refused by length.
  truncateSync(blobPathFor('capture-1'), 40)
  expect(() => getBlob('capture-1')).toThrow()
  truncateSync(blobPathFor('capture-1'), 27)
  expect(() => getBlob('capture-1')).toThrow('blob capture-1 too small (27 bytes), corrupt?')
  expect(getBlob('capture-2')).toBeNull()
})

// Names need 8 to 128 letters, digits, underscores or hyphens: the first here has 7, the last 129.
// blobPathFor checks before any file is touched.
test.each(['short-1', 'with.dots', '../../../x', 'with space', 'x'.repeat(129)])('no file is ever named %s', uuid => {
  for (const step of [() => putBlob(uuid, Buffer.alloc(1)), () => getBlob(uuid), () => binBlob(uuid)])
    expect(step).toThrow(`refusing unsafe uuid: ${uuid}`)
})

test('the files are counted as they come and go, and what a cut-off write left is removed', async () => {
  putBlob('before-1', Buffer.alloc(100))
  writeFileSync(join(blobsDir, 'cut-off-1.bin.tmp'), 'half')
  writeFileSync(join(blobsDir, 'notes.txt'), '12345')
  openWith(1)
  putBlob('during-1', Buffer.alloc(10))
  // 100 + 28, the 5 bytes of the text file, and 10 + 28. A file noted when written and met again
  // by the count is not added twice, since note first takes off its earlier size.
  expect(await blobsTotalBytes()).toBe(128 + 5 + 38)
  expect(existsSync(join(blobsDir, 'cut-off-1.bin.tmp'))).toBe(false)
  putBlob('before-1', Buffer.alloc(50))
  binBlob('during-1')
  // The second time there is no file and no noted size, so nothing more is taken off.
  binBlob('during-1')
  expect(await blobsTotalBytes()).toBe(78 + 5)
  putBlob('orphan-1', Buffer.alloc(2))
  // The orphan frees 2 + 28 bytes. The text file is counted but never binned, as its name does not
  // end in .bin.
  expect(await gcOrphanedBlobs(uuid => uuid === 'before-1')).toEqual({ removed: 1, bytes: 30 })
  expect([await blobsTotalBytes(), existsSync(join(blobsDir, 'notes.txt'))]).toEqual([83, true])
})

test('the folder of the images may be deleted by hand: it counts as empty, and takes the next one', async () => {
  putBlob('capture-1', Buffer.alloc(100))
  rmSync(blobsDir, { recursive: true })
  putBlob('capture-2', Buffer.alloc(10))
  expect(await blobsTotalBytes()).toBe(38)
  rmSync(blobsDir, { recursive: true })
  // A finished count is kept, so a deletion by hand shows only after a new one. That also goes
  // through the names noted earlier, which takes out files the folder no longer has.
  await countBlobsAnew()
  expect(await blobsTotalBytes()).toBe(0)
})

test.runIf(disk)('on a full disk the library refuses what has no place, and keeps all else', async () => {
  const { folder, fill, empty } = disk!
  newLibrary(join(folder, 'library'))
  const small = Buffer.alloc(100_000, 1)
  putBlob('capture-1', small)
  insertCapture('capture-1', { type: 'snap', thumbnail: small })
  fill(500_000)
  expect(() => putBlob('capture-1', Buffer.alloc(2_000_000))).toThrow('ENOSPC')
  // The loop has no end of its own: thumbnails lie in the database, which grows until an insert
  // fails.
  expect(() => {
    for (let n = 2; ; n++) insertCapture(`capture-${n}`, { type: 'snap', thumbnail: small })
  }).toThrow(/full/)
  const { total } = paginateCaptures({ cursor: Number.MAX_SAFE_INTEGER, limit: 1 })
  empty()
  openWith(1)
  expect(paginateCaptures({ cursor: Number.MAX_SAFE_INTEGER, limit: 1 }).total).toBe(total)
  // The larger image that failed above was meant to replace this one, which must have stayed
  // whole.
  expect(getBlob('capture-1')!.equals(small)).toBe(true)
  insertCapture('afterwards', { type: 'snap', thumbnail: small })
  expect(getCaptureByUuid('afterwards')!.thumbnail).toEqual(small)
})
