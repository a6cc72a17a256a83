/*
 * Compares scans helped by threads with plain ones, after many kinds of change to a project of 210
 * folders. A first diff lets the folders be remembered as still, and `seemLarge` then adds a row
 * that makes the project count as big enough for a thread. The changes come after that, so what
 * was remembered is out of date in several places.
 */
import {
  appendFileSync,
  mkdirSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { engineCopy, kelm } from '../../../test/support/engine.ts'
import { openStore } from '../../store/database.ts'

test('threads that look ahead in a large project find what a scan without them finds', async () => {
  const copy = engineCopy()
  const at = (path: string) => join(copy.root, path)
  await copy.run('repository', 'create', 'vellorans://vault.velloran.example/large')
  for (let folder = 0; folder < 210; folder++) {
    mkdirSync(at(`${folder % 10}/${folder}/below`), { recursive: true })
    for (let file = 0; file < 10; file++) writeFileSync(at(`${folder % 10}/${folder}/${file}`), '')
  }
  await copy.save('all', { '.quarnignore': '*.log\n', '9/199/below/a.txt': 'a', '9/209/same.txt': 'content' })
  // A folder with a fresh file gets no print, so the files are given time to age.
  await wait(50)
  expect((await copy.run('diff')).out).toBe('')
  seemLarge(copy.root)
  expect((await copy.run('diff')).out).toBe('')
  // The thread has just been started.
  await wait(500)

  // Both texts have seven characters and the modification time is put back to the millisecond,
  // which leaves the change time to tell.
  const { atime, mtime } = statSync(at('9/209/same.txt'))
  writeFileSync(at('9/209/same.txt'), 'another')
  utimesSync(at('9/209/same.txt'), atime, mtime)
  appendFileSync(at('9/199/below/a.txt'), 'b')
  rmSync(at('9/189'), { recursive: true })
  rmSync(at('9/179/1'))
  symlinkSync('2', at('9/179/1'))
  renameSync(at('9/169'), at('9/moved'))
  symlinkSync('moved', at('9/169'))
  rmSync(at('9/159'), { recursive: true })
  writeFileSync(at('9/159'), 'a file now')
  mkdirSync(at('9/149/.quarn'))
  mkdirSync(at('9/139/below/new'))
  // The look of `9/139` stays the same, as a folder counts by its mode alone; the scan must still
  // go down to find this file.
  writeFileSync(at('9/139/below/new/b.txt'), 'b')
  writeFileSync(at('9/129/c.log'), 'c')
  writeFileSync(Buffer.concat([Buffer.from(at('9/119/')), Buffer.from([0xff])]), 'no text')

  for (const args of [['diff'], ['--json', 'diff'], ['status', '--scan']]) {
    // Added before each round, so that the row is there whatever the last run did to the table.
    seemLarge(copy.root)
    const ahead = await copy.run(...args)
    const plain = await kelm(copy.root, args, { env: {} })
    expect(ahead).toEqual(plain)
  }
  const { out } = await copy.run('diff')
  for (const seen of [
    'modify 9/209/same.txt',
    'modify 9/199/below/a.txt',
    'delete 9/189/5',
    'add 9/139/below/new/b.txt',
  ])
    expect(out.split('\n')).toContain(seen)
})

/** Threads are for projects of very many files, which would take a test long to make: a folder that is gone had them. */
function seemLarge(root: string): void {
  // The row borrows the first 64 characters of a real print, and its 20,000 files suffice for one
  // thread: 20,000 / 12,000, rounded down.
  const store = openStore(join(root, '.quarn/store.db'))
  const rules = 'select substr(print, 1, 64) from still limit 1'
  store.database.exec(`insert or replace into still values ('gone', (${rules}) || ' none 20000 files')`)
  store.database.close()
}
