import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { noteMovingRules } from './keep-never-share.ts'
import { lockEssentials } from './lock-block.ts'

test('what a dead process took out of the never-share list is back before the next save', async () => {
  const root = tempFolder('copy')
  const notes = join(root, '.quarn/velloran-in-hand')
  mkdirSync(notes, { recursive: true })
  writeFileSync(join(root, '.quarnignore'), 'build/')
  writeFileSync(join(notes, 'rules-999999999-abc'), '["build/","clients/"]')
  const endNote = noteMovingRules(root, ['moving/'])
  await lockEssentials(root)
  expect(readFileSync(join(root, '.quarnignore'), 'utf8')).toBe('build/\nclients/\n')
  expect(readdirSync(notes)).toHaveLength(1)
  // As where the disk had no room for them.
  endNote()
  await lockEssentials(root)
  expect(readFileSync(join(root, '.quarnignore'), 'utf8')).toBe('build/\nclients/\nmoving/\n')
  expect(readdirSync(notes)).toEqual([])
})

test.each(['velloran-in-hand', 'unread-held'])(
  'a link at %s in a folder that somebody sent has no other folder emptied',
  async name => {
    const [root, documents] = [tempFolder('copy'), tempFolder('documents')]
    mkdirSync(join(root, '.quarn'))
    writeFileSync(join(documents, 'years of work.txt'), 'mine')
    symlinkSync(documents, join(root, '.quarn', name))
    await expect(lockEssentials(root)).rejects.toThrow('a link to somewhere outside the project')
    expect(readdirSync(documents)).toEqual(['years of work.txt'])
  },
)
