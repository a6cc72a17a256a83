/*
 * Tests how large content is kept in slices and sent between stores, against real store databases
 * in temporary folders. Two contents that differ by six bytes are kept, erased, damaged and
 * transferred. The checks look at what comes back through `readPiece` as well as at the rows of
 * the `slice` table. For transfers, frames made from one store are fed straight into another, so
 * that a test can hold some back or alter them on the way.
 */
import { randomBytes } from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { openStore, type Store } from './database.ts'
import { pieceFrames, sliceFrames, slicesFrame, slicesToCome, takeParts } from './exchange.ts'
import { readFrames } from './frames.ts'
import { dropPieces, hasPiece, keepBytes, keepFile, pieceSize, readPiece, writePiece } from './pieces.ts'
import { slicesOf } from './slices.ts'

const newStore = () => openStore(join(tempFolder('store'), 'store.db'))
/**
 * Random bytes do not shrink when packed, so the lengths in the `slice` table can be compared with
 * the length of the content.
 */
const LARGE = randomBytes(9_000_000)
/**
 * Everything after the first 3,000,000 bytes moves by six, so cuts at fixed distances would make
 * every later slice a new one.
 */
const CHANGED = Buffer.concat([LARGE.subarray(0, 3_000_000), Buffer.from('put in'), LARGE.subarray(3_000_000)])

const slicesIn = (store: Store) =>
  store.database.prepare<[], { length: number }>('select length(bytes) as length from slice').all()
const bytesIn = (store: Store) => slicesIn(store).reduce((sum, { length }) => sum + length, 0)

/**
 * Hands the frames over as an asynchronous stream, one chunk for each, as `readFrames` reads them.
 */
async function* received(frames: Iterable<Buffer>) {
  yield* readFrames(
    (async function* () {
      yield* frames
    })(),
  )
}

test('of two versions of a large file only what differs is kept twice, and erasing one leaves the other whole', () => {
  const store = newStore()
  const [one, two] = [LARGE, CHANGED].map(bytes => {
    const path = join(tempFolder('file'), 'film')
    writeFileSync(path, bytes)
    return keepFile(store, path, bytes.length).hash
  })
  // Kept twice, the two would take 18,000,006 bytes. The allowance of 2,000,000 covers the slices
  // around the insertion, of which none is longer than 1,048,576.
  expect(bytesIn(store)).toBeLessThan(LARGE.length + 2_000_000)
  expect(keepBytes(store, LARGE)).toBe(one)
  // These 20 bytes span the insertion: 10 from before it, the 6 put in, and 4 from after it.
  expect(readPiece(store, two!, 2_999_990, 3_000_010)).toEqual(CHANGED.subarray(2_999_990, 3_000_010))
  dropPieces(store, [one!])
  // Exactly the slices of the second version must remain: those it shares with the first are not
  // dropped, and those that only the first had are.
  expect([hasPiece(store, one!), pieceSize(store, two!), bytesIn(store)]).toEqual([
    false,
    CHANGED.length,
    CHANGED.length,
  ])
  expect(readPiece(store, two!)?.equals(CHANGED)).toBe(true)
  dropPieces(store, [two!])
  expect(slicesIn(store)).toEqual([])
})

test.each([
  ['small', 'piece', randomBytes(100)],
  ['large', 'slice', LARGE],
])('%s content that the disk has changed is never read for what it was', (_, table, bytes) => {
  const store = newStore()
  const hash = keepBytes(store, bytes)
  expect(readPiece(store, hash)?.equals(bytes)).toBe(true)
  const middle = 'length(bytes) / 2'
  // Puts two other bytes in the middle and goes on after the two they replace: of 100 bytes, 50 +
  // 2 + 48. The length stays the same, so a check of the length alone would not notice. The cast
  // is needed because `||` yields text in SQLite.
  const changed = `cast(substr(bytes, 1, ${middle}) || x'00ff' || substr(bytes, ${middle} + 3) as blob)`
  store.database.exec(`update ${table} set bytes = ${changed}`)
  expect(() => readPiece(store, hash)).toThrow('damaged')
})

test('a file that has become small since it was looked at is kept as it is now', () => {
  const store = newStore()
  const path = join(tempFolder('file'), 'film')
  writeFileSync(path, 'short')
  // The size handed in says 9,000,000 while the file holds 5 bytes; what is read decides, not what
  // was announced.
  expect(String(readPiece(store, keepFile(store, path, LARGE.length).hash))).toBe('short')
})

test('a store gets of large content what it lacks, and all of it in parts when it knows no slices', async () => {
  const [from, to, older] = [newStore(), newStore(), newStore()]
  const hash = keepBytes(from, CHANGED)
  keepBytes(to, LARGE)
  const named = received(pieceFrames(from, [[hash, 0]], true))
  const lacking = (await slicesToCome(to, named)).get(hash)!
  // Only the slices around the insertion can be lacking, as the store already has the others from
  // `LARGE`.
  expect(lacking.length).toBeLessThan(4)
  const frames = [...sliceFrames(from, hash, lacking)]
  // Cut short, it leaves what has come, and no content that is not whole.
  await takeParts(to, received(frames.slice(0, -1)))
  expect(hasPiece(to, hash)).toBe(false)
  // Every slice has arrived by now, so none is asked for again; only the last frame is still
  // needed to make them content.
  expect((await slicesToCome(to, received([slicesFrame(hash, slicesOf(from, hash))]))).get(hash)).toEqual([])
  await takeParts(to, received(frames.slice(-1)))
  // With `false` the content travels in parts, and the receiving store then keeps it without
  // slices, as the end of this test checks.
  await takeParts(older, received(pieceFrames(from, [[hash, 0]], false)))
  for (const store of [to, older]) {
    const path = join(tempFolder('file'), 'film')
    expect([readPiece(store, hash)?.equals(CHANGED), writePiece(store, hash, path)]).toEqual([true, true])
  }
  expect(slicesIn(older)).toEqual([])
})

test('slices that are not the content that they are said to be are not taken for it', async () => {
  const [from, to] = [newStore(), newStore()]
  const [hash, other] = [LARGE, CHANGED].map(bytes => keepBytes(from, bytes))
  const [slice] = slicesOf(from, hash!)
  const [misnamed] = sliceFrames(from, hash!, [slice!])
  // Latin-1 turns each byte into one character and back, so the binary rest of the frame survives
  // the replacement. The false hash has 64 characters like the true one, which leaves the lengths
  // in the frame right.
  const named = misnamed!.toString('latin1').replace(slice!.hash, 'f'.repeat(64))
  await takeParts(to, received([Buffer.from(named, 'latin1')]))
  expect(slicesIn(to)).toEqual([])
  const frames = [...sliceFrames(from, hash!, slicesOf(from, hash!))].slice(0, -1)
  // Without slices to send, what is left is the closing of the content, here renamed so that the
  // slices of `hash` are claimed to be `other`.
  const forged = [...sliceFrames(from, hash!, [])].map(one =>
    Buffer.from(one.toString('latin1').replace(hash!, other!), 'latin1'),
  )
  // The answer names the hash that was claimed, yet the store must not have that content
  // afterwards.
  expect(await takeParts(to, received([...frames, ...forged]))).toEqual([other])
  expect(hasPiece(to, other!)).toBe(false)
})
