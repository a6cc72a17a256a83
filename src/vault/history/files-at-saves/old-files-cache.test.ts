/*
 * Checks the cache of older files from three sides: which folders pruning removes, how limits are
 * bounded, and how files are written, checked against damage and warmed ahead. The first two tests
 * need no engine; the others save into a real copy.
 */
import { chmodSync, existsSync, mkdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { become, newPerson } from '../../../../test/support/person.ts'
import { RESIDENT_ENGINE, realCopy } from '../../../../test/support/real-copy.ts'
import { fileAtRevisionQuiet, warmHistory } from './file-at-revision.ts'
import { cacheLimits, pruneShadow, resetForTests, setCacheLimits, shadowFolder, shadowRoot } from './old-files-cache.ts'

const ann = newPerson('Ann')
become({ ...ann, env: { ...ann.env, ...RESIDENT_ENGINE } })

test('old folders go until the rest fits; the two used last and the one just written stay', () => {
  const folders = ['a', 'b', 'c', 'd', 'e'].map((save, age) => {
    const folder = shadowFolder('/copy', save)
    mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, 'file'), '0123456789', { mode: 0o444 })
    // Set after the file is written, as that changes the folder's time, by which pruning orders
    // folders: `a` is newest, `e` oldest.
    utimesSync(folder, 1000 - age, 1000 - age)
    return folder
  })
  const left = () => folders.map(existsSync)
  // 50 bytes against 40: dropping `e`, the oldest, is enough.
  pruneShadow('', 40)
  expect(left()).toEqual([true, true, true, true, false])
  // Nothing fits 0 bytes, yet `a` and `b` are the two newest and `d` was just written, so `c`
  // goes.
  pruneShadow(folders[3]!, 0)
  expect(left()).toEqual([true, true, false, true, false])
})

test('limits are held within their bounds', () => {
  expect(setCacheLimits({ shadowBytes: 1000, warmDepth: 900 })).toMatchObject({
    shadowBytes: 64 * 1024 ** 2,
    warmDepth: 500,
  })
  // No number, so the limit set above stays.
  expect(setCacheLimits({ shadowBytes: 'all' })).toMatchObject({ shadowBytes: 64 * 1024 ** 2 })
  resetForTests()
  expect(cacheLimits()).toMatchObject({ shadowBytes: 2 * 1024 ** 3, warmDepth: 25 })
})

test('an old version that the disk has damaged is written anew', async () => {
  const copy = realCopy(ann)
  const save = copy.save('one', { 'a.txt': 'first' })
  const shown = async () => {
    const file = await fileAtRevisionQuiet(copy.root, 'a.txt', save)
    return file.ok ? file.path : file.error
  }
  const file = await shown()
  chmodSync(file, 0o600)
  // As long as `first`, so the size does not tell them apart.
  writeFileSync(file, 'furst')
  // Another process looks at it.
  resetForTests()
  expect(readFileSync(await shown(), 'utf8')).toBe('first')
})

test('warming writes a file once for each save that holds it', async () => {
  const copy = realCopy(ann)
  copy.save('none yet', { 'a.txt': 'a' })
  copy.save('one', { 'README.md': 'one' })
  copy.save('two', { 'README.md': 'two' })
  // The first save has no `README.md`, so it is skipped.
  expect(await warmHistory(copy.root)).toEqual({ ok: true, warmed: 2, skipped: 1 })
  expect(await warmHistory(copy.root, { depth: 2 })).toEqual({ ok: true, warmed: 0, skipped: 2 })
  // `a.txt` was written in one save, but all three hold it.
  expect(await warmHistory(copy.root, { relPath: 'a.txt' })).toMatchObject({ warmed: 3 })
  expect(await warmHistory(copy.root, { signal: { cancelled: true } })).toMatchObject({ stopped: 'cancelled' })
  expect(existsSync(shadowRoot())).toBe(true)
})
