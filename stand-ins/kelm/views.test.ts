/*
 * Checks how a view, a file of path rules given to `sync --view`, decides which saved files lie in
 * the folder. The tests build a new project, save some files and then change the view. `rehearse`
 * does the same sync as a dry run and returns its exit status and records, so a plan or a refusal
 * can be checked without moving files. The cases cover saves made under a narrow view, local work
 * that blocks a change, and a clash on a hidden file.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { type EngineCopy, newProject } from '../../test/support/engine.ts'
import { tempFolder } from '../../test/support/temp-folder.ts'

/**
 * The first rule hides everything and the second takes `docs` back in. A view with nothing but a
 * comment line hides nothing.
 */
const DOCS_ONLY = '**\n!/docs/\n'

function viewFile(text: string): string {
  const file = join(tempFolder('view'), 'view')
  writeFileSync(file, text)
  return file
}

const rehearse = async (copy: EngineCopy, text: string) => {
  const { status, out } = await copy.run('--json', '--dry-run', 'sync', '--view', viewFile(text))
  const records = out.split('\n').flatMap(line => (line.startsWith('{') ? [JSON.parse(line)] : []))
  // Each record shrinks to its tag and one value: the message, else the status, else all its data.
  // `??` keeps a status of 0, so success reads `['complete', 0]`.
  return { status, records: records.map(({ tagName, data }) => [tagName, data.message ?? data.status ?? data]) }
}

test('a copy takes in another view, and hides nothing from its saves', async () => {
  const copy = await newProject()
  await copy.save('one', { 'docs/a.md': 'a', 'src/b.ts': 'bb', 'c.txt': 'ccc' })
  expect(await rehearse(copy, DOCS_ONLY)).toEqual({
    status: 0,
    records: [
      ['revisionSyncProgress', { fileUpdateTotal: 0, bytesUpdateTotal: 0, fileDeleteTotal: 2 }],
      ['complete', 0],
    ],
  })
  // The rehearsal announced two deletions, yet all three names must still be there.
  expect(copy.names()).toEqual(['c.txt', 'docs', 'src'])
  await copy.run('sync', '--view', viewFile(DOCS_ONLY))
  expect(copy.names()).toEqual(['docs'])
  expect(readFileSync(join(copy.root, '.quarn/view'), 'utf8')).toBe(DOCS_ONLY)

  copy.write({ 'docs/a.md': 'a2', 'out-of-view.txt': 'new' })
  expect(await copy.records('fileDiff', 'diff')).toMatchObject([{ path: 'docs/a.md' }])
  await copy.save('two')
  // Size 2 is `bb` from the first save: the hidden file is still part of the second.
  expect(await copy.records('fileInfo', 'file', 'info', join(copy.root, 'src/b.ts'))).toMatchObject([{ size: 2 }])
  // One change only, `docs/a.md`: files hidden by the view do not count as deleted, and the new
  // file outside it was not saved.
  expect(await copy.records('revisionInfoDelta', 'revision', 'info', '--delta', '2')).toHaveLength(1)

  // `src/b.ts` with 2 bytes and `c.txt` with 3 come back, hence 2 files and 5 bytes.
  expect(await rehearse(copy, '# everything\n')).toMatchObject({
    records: [
      ['revisionSyncProgress', { fileUpdateTotal: 2, bytesUpdateTotal: 5 }],
      ['complete', 0],
    ],
  })
  await copy.run('sync', '--view', viewFile('# everything\n'))
  expect(copy.names()).toEqual(['c.txt', 'docs', 'out-of-view.txt', 'src'])
})

test('unsaved edits and staged files stand in the way of another view', async () => {
  const copy = await newProject()
  await copy.save('one', { 'docs/a.md': 'a', 'c.txt': 'ccc' })
  copy.write({ 'c.txt': 'edited' })
  const leaving = 'Deleted file is currently modified in file system: c.txt'
  expect(await rehearse(copy, DOCS_ONLY)).toMatchObject({
    status: 44,
    records: [
      ['revisionSyncProgress', {}],
      ['log', leaving],
      ['complete', 44],
    ],
  })
  // A refused change must leave no stored view behind and the edited file untouched.
  expect((await copy.run('sync', '--view', viewFile(DOCS_ONLY))).status).not.toBe(0)
  expect([existsSync(join(copy.root, '.quarn/view')), copy.read('c.txt')]).toEqual([false, 'edited'])
  // With `c.txt` kept in view nothing has to delete it, so its edit no longer blocks.
  expect((await rehearse(copy, `${DOCS_ONLY}!/c.txt\n`)).status).toBe(0)

  // The reset drops the edit, which lets the narrow view take `c.txt` away before a new file of
  // that name is written.
  await copy.run('sync', '1', '--reset')
  await copy.run('sync', '--view', viewFile(DOCS_ONLY))
  copy.write({ 'c.txt': 'another' })
  // Size 3 is the saved `ccc`, not the text on disk.
  const coming = 'File has local changes: c.txt (incoming size 3)'
  expect(await rehearse(copy, '#\n')).toMatchObject({
    status: 44,
    records: [
      ['revisionSyncProgress', {}],
      ['log', coming],
      ['complete', 44],
    ],
  })
  // Staged work ends the run with 3 and no progress record, although the edited `c.txt` is still
  // there too.
  copy.write({ 'docs/new.md': '' })
  await copy.run('stage', '.', '--scan')
  expect(await rehearse(copy, '#\n')).toMatchObject({ status: 3, records: [['complete', 3]] })
})

test('a clash outside the view waits like any other, and is settled on disk', async () => {
  const copy = await newProject()
  await copy.save('one', { 'docs/a.md': 'a', 'src/b.ts': '1' })
  await copy.run('branch', 'create', 'other')
  await copy.run('branch', 'switch', 'other')
  await copy.save('theirs', { 'src/b.ts': 'theirs' })
  await copy.run('branch', 'switch', 'main')
  await copy.save('mine', { 'src/b.ts': 'mine' })
  await copy.run('sync', '--view', viewFile(DOCS_ONLY))
  expect((await copy.run('branch', 'merge', 'other', '--message', 'both')).out).toContain('1 conflicted')
  copy.write({ 'src/b.ts': 'settled' })
  // Unstaging by name lifts the clash; staging by name then takes the text on disk, though the
  // view hides that path.
  for (const verb of ['unstage', 'stage']) await copy.run(verb, 'src/b.ts')
  expect((await copy.run('commit', 'both')).status).toBe(0)
  await copy.run('file', 'write', '--path', 'src/b.ts', '--output', join(copy.root, 'docs/saved'))
  expect(copy.read('docs/saved')).toBe('settled')
})
