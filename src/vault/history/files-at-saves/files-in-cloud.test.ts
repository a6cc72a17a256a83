/*
 * Takes one project through a save and a push to a test cloud, then asks that cloud what the save
 * changed and for files as they were. The push has to come before the questions, since both
 * functions read from the cloud and not from the copy.
 */
import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startCloud } from '../../../../test/support/cloud.ts'
import { RESIDENT_ENGINE } from '../../../../test/support/real-copy.ts'
import { sharedProject } from '../../../../test/support/shared-project.ts'
import { tempFolder } from '../../../../test/support/temp-folder.ts'
import { saveNow } from '../../copy/saves/asked-saves.ts'
import { pushNow } from '../../copy/transfer/push-now.ts'
import { startVault } from '../../start.ts'
import { commitFilesAt, fileAtRev } from './files-in-cloud.ts'

const cloud = await startCloud()

test('the cloud tells what a save changed, and gives a file as it was then', async () => {
  Object.assign(process.env, RESIDENT_ENGINE)
  startVault()
  const files = { 'docs/read me.txt': 'one\n', 'b.txt': 'one\n' }
  const [ann] = await sharedProject(cloud, 'Plans', files, 'Ann')
  ann.write('docs/read me.txt', 'two\n')
  ann.write('c.txt', 'new\n')
  rmSync(join(ann.root, 'b.txt'))
  const saved = await saveNow(ann.root, 'three changes')
  expect(await pushNow(ann.root)).toMatchObject({ ok: true })

  const changed = await commitFilesAt(ann.root, saved.number!)
  expect(changed).toMatchObject({ ok: true, files: expect.any(Array) })
  expect(changed.ok && changed.files.map(({ path, change }) => `${change} ${path}`).sort()).toEqual([
    'add c.txt',
    'delete b.txt',
    'modify docs/read me.txt',
  ])
  // The save before still has the old text. In the file's name the slash and the blank have become
  // underscores.
  const then = await fileAtRev(ann.root, saved.number! - 1, 'docs/read me.txt')
  expect(then).toMatchObject({ ok: true, path: expect.stringMatching(/-docs_read_me\.txt$/), text: 'one\n' })
  const outPath = join(tempFolder('out'), 'deep', 'copy.txt')
  // `fileAtRev` makes the missing folder `deep` itself.
  expect(await fileAtRev(ann.root, saved.number!, 'docs/read me.txt', { outPath })).toMatchObject({ path: outPath })
  expect(readFileSync(outPath, 'utf8')).toBe('two\n')
  // This save deleted `b.txt`, so it is refused here, though the save before has it.
  expect(await fileAtRev(ann.root, saved.number!, 'b.txt')).toMatchObject({ ok: false, error: expect.any(String) })
})
