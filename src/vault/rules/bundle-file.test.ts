/*
 * Packs a small folder into a bundle on disk and reads it back, whole, damaged or with an altered
 * manifest. Apart from the check of single paths, each test begins with sampleBundle, which hashes
 * a source folder's files, builds the manifest from them and writes the bundle. The tests of
 * damage then look for the entry's path in `bad` or for an error.
 */
import {
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import {
  type BundleManifest,
  bundleParts,
  entryPathOk,
  hashFile,
  openBundle,
  readEntries,
  walkFiles,
  writeBundle,
} from './bundle-file.ts'

async function sampleBundle(partSize?: number) {
  const folder = tempFolder('bundle')
  const source = join(folder, 'source')
  mkdirSync(join(source, '.quarn/store'), { recursive: true })
  writeFileSync(join(source, '.quarn/store/a'), 'alpha '.repeat(50))
  writeFileSync(join(source, '.quarn/store/b'), 'beta')
  writeFileSync(join(source, 'memory.json'), '{}')
  // A link is neither a folder nor a regular file to walkFiles, so it gets no entry.
  symlinkSync('a', join(source, '.quarn/store/link'))
  const files = await walkFiles(source, rel => rel === '.quarn/store/skipped')
  const entries = await Promise.all(files.map(async one => ({ path: one.rel, ...(await hashFile(one.abs)) })))
  const manifest: BundleManifest = {
    v: 1,
    project: { id: '0'.repeat(32), name: 'Sample' },
    branches: [],
    saves: 0,
    since: null,
    history: 'full',
    createdAt: new Date(0).toISOString(),
    entries,
    bytes: entries.reduce((sum, one) => sum + one.size, 0),
  }
  const out = join(folder, 'out/sample.bundle')
  const write = () => writeBundle(out, manifest, path => join(source, path), partSize)
  return { folder, source, out, manifest, write, written: await write() }
}

// In parts of 7 bytes the 18-byte first line alone spans three parts, so a single read has to
// cross part borders.
test.each([undefined, 100, 7])('a bundle in parts of %s bytes comes back whole', async partSize => {
  const { folder, out, manifest, written } = await sampleBundle(partSize)
  expect(await bundleParts(out)).toEqual(written)
  expect(written.slice(0, -1).every(part => statSync(part).size === partSize)).toBe(true)
  const target = join(folder, 'target')
  expect(await readEntries(out, target)).toMatchObject({ manifest, bad: [] })
  expect(readFileSync(join(target, '.quarn/store/a'), 'utf8')).toBe('alpha '.repeat(50))
})

test('a changed entry is named and not written, the others are', async () => {
  const { folder, out, written } = await sampleBundle()
  const bytes = readFileSync(written[0] as string)
  // These letters first occur in the content of b, and changing one byte keeps the length, so
  // memory.json is still read from the right place.
  bytes[bytes.indexOf('beta')] = 0x42
  writeFileSync(out, bytes)
  const target = join(folder, 'target')
  expect((await readEntries(out, target)).bad).toEqual(['.quarn/store/b'])
  expect(existsSync(join(target, '.quarn/store/b'))).toBe(false)
  expect(existsSync(join(target, 'memory.json'))).toBe(true)
})

test('a bundle that is cut short, missing or none says so', async () => {
  const { out, written } = await sampleBundle(200)
  // Parts are counted up to the first missing number, so only the first 200 bytes are left and the
  // manifest breaks off.
  rmSync(written[1] as string)
  await expect(readEntries(out)).rejects.toThrow('the bundle ends early: a part is missing or cut short')
  await expect(openBundle(`${out}x`)).rejects.toThrow(`no bundle at ${out}x`)
  // A file at the path itself is taken before numbered parts, so these bytes are read in place of
  // the first part.
  writeFileSync(out, 'VELLORAN-BUNDLE/2\n')
  await expect(openBundle(out)).rejects.toThrow('is not a Velloran bundle')
  writeFileSync(out, `VELLORAN-BUNDLE/1\n${'\0'.repeat(8)}`)
  await expect(openBundle(out)).rejects.toThrow('has no readable manifest')
})

test('a file that shrank since it was counted fails the bundle', async () => {
  const { source, write } = await sampleBundle()
  // The manifest still counts 300 bytes for this entry; after the first 10 the next read brings
  // none.
  truncateSync(join(source, '.quarn/store/a'), 10)
  await expect(write()).rejects.toThrow('.quarn/store/a is shorter than when it was counted')
})

test('a path outside what a bundle may carry fails the reading', async () => {
  const { out, source, manifest } = await sampleBundle()
  const entries = manifest.entries.map(one => ({ ...one, path: one.path.replace('.quarn/store/b', '.quarn/../b') }))
  await writeBundle(out, { ...manifest, entries }, () => join(source, '.quarn/store/a')).catch(() => {})
  // Opening succeeds, since it only asks that the entries are an array; the path is refused when
  // its turn comes, after a was read.
  await expect(readEntries(out, source)).rejects.toThrow('the bundle names a path it may not: ".quarn/../b"')
})

test.each([
  ['.quarn/store/a', true],
  ['memory.json', true],
  ['.quarn', false],
  ['other/x', false],
  ['.quarn/../x', false],
  ['.quarn/a.', false],
  ['.quarn/nul.txt', false],
  ['.quarn/a b', false],
  ['.quarn\\a/b', false],
])('an entry may be called %s: %s', (path, allowed) => {
  expect(entryPathOk(path)).toBe(allowed)
})

test.each([
  ['saves', '3 saves\n- all is well'],
  ['branches', [{ name: 'main', id: 'a', revision: 'b', head: '1\n- all is well', saves: 1 }]],
  ['branches', [null]],
  ['project', null],
])('a manifest with other %s than a manifest has is refused: %j', async (field, value) => {
  const { out, manifest, source } = await sampleBundle()
  await writeBundle(out, { ...manifest, [field]: value }, path => join(source, path))
  // The writer checks none of these values, so they reach the JSON and it is the opening that must
  // refuse them.
  await expect(openBundle(out)).rejects.toThrow('cannot read')
})
