/*
 * Checks that the prints kept for still folders never hide a real change. Each case saves a small
 * project, lets a diff look at it, changes one thing on disk and compares what the next diff
 * tells. The prints themselves are read straight from the store's `still` table, beside the
 * commands.
 */
import { chmodSync, readFileSync, renameSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { engineCopy } from '../../../test/support/engine.ts'
import { openStore } from '../../store/database.ts'

/**
 * Touches nothing inside `in`: its print stops counting because `stillFolders` takes only those
 * that begin with the hash of the present rules.
 */
const rules = (text: string) => (root: string) => writeFileSync(join(root, '.quarnignore'), text)

test.each([
  [
    'edited within its size and time',
    (root: string) => {
      const file = join(root, 'in/a.txt')
      const { atime, mtime } = statSync(file)
      // Seven letters, like `content`, and the times are put back below, so size and modification
      // time both match the save.
      writeFileSync(file, 'another')
      utimesSync(file, atime, mtime)
    },
    ['modify in/a.txt'],
  ],
  ['gone', (root: string) => rmSync(join(root, 'in/a.txt')), ['delete in/a.txt']],
  ['moved', (root: string) => renameSync(join(root, 'in/a.txt'), join(root, 'in/b.txt')), ['move in/b.txt']],
  ['made a program', (root: string) => chmodSync(join(root, 'in/a.txt'), 0o755), ['modify in/a.txt']],
  ['no longer kept out', rules('other\n'), ['modify .quarnignore', 'add in/x.log']],
])('in a folder that was as saved, a file %s is seen', async (_, change, seen) => {
  const copy = engineCopy()
  await copy.run('repository', 'create', 'vellorans://vault.velloran.example/still')
  await copy.save('first', { '.quarnignore': '*.log\n', 'in/a.txt': 'content', 'in/x.log': 'a log' })
  await wait(50)
  expect((await copy.run('diff')).out).toBe('')
  // Without a kept print for `in`, the change below would be found by an ordinary read and prove
  // nothing.
  expect(stillIn(copy.root)).toContain('in')
  change(copy.root)
  expect((await copy.run('diff')).out.split('\n').sort()).toEqual(seen.sort())
  expect(readFileSync(join(copy.root, 'in/x.log'), 'utf8')).toBe('a log')
})

test('a folder that is gone is no longer known as still', async () => {
  const copy = engineCopy()
  await copy.run('repository', 'create', 'vellorans://vault.velloran.example/gone')
  await copy.save('first', { 'in/below/a.txt': 'a', 'by/b.txt': 'b' })
  await wait(50)
  await copy.run('diff')
  expect(stillIn(copy.root)).toEqual(['', 'by', 'in', 'in/below'])
  rmSync(join(copy.root, 'in'), { recursive: true })
  // A scan of the whole copy visits neither `in` nor `in/below`, so both stay over in its map and
  // their rows are deleted.
  await copy.save('second')
  expect(stillIn(copy.root)).toEqual(['', 'by'])
})

function stillIn(root: string): string[] {
  const store = openStore(join(root, '.quarn/store.db'))
  const rows = store.database.prepare<[], { folder: string }>('select folder from still').all()
  store.database.close()
  return rows.map(({ folder }) => folder)
}
