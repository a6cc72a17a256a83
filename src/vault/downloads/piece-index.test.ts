import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { become, newPerson } from '../../../test/support/person.ts'
import { RESIDENT_ENGINE, realCopy } from '../../../test/support/real-copy.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { markPending } from '../copy/transfer/accepted-push.ts'
import { resetForTests as forgetMemos } from '../engine/copy-memos.ts'
import { piecesFromDump } from '../engine/file-pieces.ts'
import { setViewRules } from '../history/view-rules-file.ts'
import { indexCopyPieces, pieceIndexDir, readShard, updatePieceIndex } from './piece-index.ts'

const ann = newPerson('Ann')
become({ ...ann, env: { ...ann.env, ...RESIDENT_ENGINE } })

/** Every piece in the index, as the bytes that it names. */
function indexed(index: string): string[] {
  const shards = readdirSync(index).filter(name => name.endsWith('.json'))
  return shards
    .flatMap(name => {
      const shard = readShard(index, name.slice(0, 2))
      return Object.entries(shard.pieces).map(([hash, [at, offset, length]]) => {
        const bytes = readFileSync(shard.files[at]!.path).subarray(offset, offset + length)
        expect(createHash('sha256').update(bytes).digest('hex')).toBe(hash)
        return bytes.toString()
      })
    })
    .toSorted()
}

test('the index names the bytes of saved files, and follows what changes and goes', async () => {
  const copy = realCopy(ann)
  const index = tempFolder('index')
  copy.save('first', { 'a.txt': 'one', 'b.txt': 'two', 'c.txt': 'three' })
  copy.write({ 'c.txt': 'unsaved' })
  await indexCopyPieces(index, copy.root)
  expect(indexed(index)).toEqual(['one', 'two'])
  copy.save('second', { 'a.txt': 'new', 'b.txt': null, 'c.txt': null })
  forgetMemos()
  await indexCopyPieces(index, copy.root)
  expect(indexed(index)).toEqual(['new'])
})

test('of a large file the index names each piece that its versions share', async () => {
  const copy = realCopy(ann)
  const index = tempFolder('index')
  const large = Array.from({ length: 600_000 }, (_, n) => `line ${n * 7919}\n`).join('')
  copy.save('first', { 'large.txt': large })
  await indexCopyPieces(index, copy.root)
  const pieces = indexed(index)
  expect(pieces.length).toBeGreaterThan(5)
  expect(pieces.join('').length).toBe(large.length)
})

test.skipIf(process.platform === 'win32')(
  'where a mark is a link in a folder that somebody sent, no file elsewhere is written over',
  async () => {
    const copy = realCopy(ann)
    copy.save('first', { 'a.txt': 'one' })
    const own = join(tempFolder(), 'own')
    writeFileSync(own, 'own')
    for (const mark of ['velloran-pieces-at', 'velloran-accepted']) symlinkSync(own, join(copy.root, '.quarn', mark))
    await indexCopyPieces(tempFolder('index'), copy.root)
    markPending(copy.root, null)
    expect(readFileSync(own, 'utf8')).toBe('own')
  },
)

test('what a narrower view left on disk is not taken for what the save holds', async () => {
  const copy = realCopy(ann)
  const index = tempFolder('index')
  copy.save('first', { 'a.txt': 'one', 'art/b.txt': 'two' })
  setViewRules(copy.root, ['/art/'])
  copy.write({ 'art/b.txt': 'own' })
  await indexCopyPieces(index, copy.root)
  expect(indexed(index)).toEqual(['one'])
})

test('a shard that somebody else holds keeps its content, unless the holder died', async () => {
  const [copy, index] = [tempFolder('copy'), tempFolder('index')]
  const file = {
    rel: 'a',
    path: join(copy, 'a'),
    size: 1,
    mtime: 1,
    pieces: [{ hash: 'ab'.repeat(32), offset: 0, length: 1 }],
  }
  const lock = join(index, 'ab.lock')
  writeFileSync(lock, '')
  expect(await updatePieceIndex(index, copy, [file], [], { waitMs: 0 })).toMatchObject({ shards: 0, locked: ['ab'] })
  utimesSync(lock, 0, 0)
  expect(await updatePieceIndex(index, copy, [file], [], { waitMs: 100 })).toMatchObject({ shards: 1, locked: [] })
  expect(existsSync(lock)).toBe(false)
})

test('an index that went away is not waited for', async () => {
  const [copy, index] = [tempFolder('copy'), tempFolder('index')]
  const pieces = [{ hash: 'ab'.repeat(32), offset: 0, length: 1 }]
  writeFileSync(join(index, 'ab.lock'), '')
  const update = updatePieceIndex(index, copy, [{ rel: 'a', path: join(copy, 'a'), size: 1, mtime: 1, pieces }], [])
  rmSync(index, { recursive: true, maxRetries: 10 })
  const patience = new Promise(resolve => setTimeout(resolve, 2000, 'still waiting'))
  expect(await Promise.race([update, patience])).toMatchObject({ locked: ['ab'] })
})

test('a malformed record spoils a whole dump', () => {
  const record = (address: string) =>
    `{"tagName":"fileDump","data":{"address":"${address}","offset":0,"sizeContent":3}}`
  expect(piecesFromDump(record(`${'AB'.repeat(32)}-f00d`))).toEqual([{ hash: 'ab'.repeat(32), offset: 0, length: 3 }])
  expect(piecesFromDump([record('ab'.repeat(32)), record('short')].join('\n'))).toBeUndefined()
})

test.each([
  [undefined, '/data/piece-index'],
  ['/elsewhere', '/elsewhere'],
  ['Off', undefined],
])('with VELLORAN_PIECE_INDEX %s the index lies at %s', (named, folder) => {
  expect(pieceIndexDir('/data', { VELLORAN_PIECE_INDEX: named })).toBe(folder)
})
