import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test, vi } from 'vitest'
import { startCloud } from '../../../test/support/cloud.ts'
import { folderWith, writeFiles } from '../../../test/support/folder-with.ts'
import { become, newPerson } from '../../../test/support/person.ts'
import { RESIDENT_ENGINE, realCopy } from '../../../test/support/real-copy.ts'
import { type SharedCopy, sharedProject } from '../../../test/support/shared-project.ts'
import { syncNow } from '../copy/moves/pull.ts'
import { restoreVersion } from '../copy/moves/restore-save.ts'
import { saveNow } from '../copy/saves/asked-saves.ts'
import { pushNow } from '../copy/transfer/push-now.ts'
import { syncOnce } from '../copy/transfer/sync-once.ts'
import { saveSignature } from '../history/save-named.ts'
import { startVault } from '../start.ts'
import { setIgnoreRules } from './edit-never-share.ts'
import { lockEssentials } from './lock-block.ts'
import { movingCopy } from './moving-copy.ts'
import { writeNeverShare } from './never-share-list.ts'
import { keepUnshared, shareByName, stillUnshared } from './still-unshared.ts'

vi.mock('./never-share-list.ts', { spy: true })

const cloud = await startCloud()
beforeAll(() => {
  Object.assign(process.env, RESIDENT_ENGINE)
  startVault()
})

const LIST = 'private/\n*.diary\n'

test.each([
  ['an older list', { '.quarnignore': 'build/\n' }],
  ['none any more', { '.quarnignore': null }],
  ['one that brings files back', { '.quarnignore': `${LIST}!my.diary\n!private/\n` }],
])('what the list kept out stays home when %s lies in the folder, until it is saved by name', async (_, files) => {
  become(newPerson('Ann'))
  const root = folderWith('copy', { '.quarn/id': 'x', '.quarnignore': LIST, 'private/a': 'a', 'my.diary': 'd' })
  await lockEssentials(root)
  writeFiles(root, files)
  await lockEssentials(root)
  expect(stillUnshared(root)).toEqual(['my.diary', 'private/'])
})

test('who changes the list in Velloran itself shares what it lets through', async () => {
  become(newPerson('Ann'))
  const root = folderWith('copy', { '.quarn/id': 'x', '.quarnignore': LIST, 'private/a': 'a', 'my.diary': 'd' })
  await lockEssentials(root)
  await setIgnoreRules(root, ['*.diary'])
  expect(stillUnshared(root)).toEqual([])
})

test('what waits for its person to share it outlasts the history in its folder', async () => {
  become(newPerson('Ann'))
  const root = folderWith('copy', { '.quarn/id': 'x', 'private/a': 'a', 'b.txt': 'b' })
  keepUnshared(root, ['private/', 'b.txt'])
  rmSync(join(root, '.quarn'), { recursive: true })
  writeFiles(root, { '.quarn/id': 'new' })
  await lockEssentials(root)
  expect(stillUnshared(root)).toEqual(['b.txt', 'private/'])
  shareByName(root, ['b.txt'])
  expect(stillUnshared(root)).toEqual(['private/'])
})

test('a list that a cleaner took away comes back as it was saved, with the rules that were added since', async () => {
  const ann = newPerson('Ann')
  become(ann)
  const copy = realCopy(ann, 'cleaned')
  copy.save('first', { '.quarnignore': `# ours\n${LIST}` })
  copy.write({ '.quarnignore': `# ours\n${LIST}later/\n` })
  await lockEssentials(copy.root)
  copy.write({ '.quarnignore': null, 'later/a': 'a', 'b.txt': 'b' })
  expect(await saveNow(copy.root)).toMatchObject({ ok: true, saved: true })
  expect([copy.text('.quarnignore'), copy.saved('later/a')]).toEqual([`# ours\n${LIST}later/\n`, null])
})

test('rules that a full disk keeps out of the list hold on, and are back when there is room', async () => {
  const ann = newPerson('Ann')
  become(ann)
  const copy = realCopy(ann, 'full')
  copy.write({ '.quarnignore': LIST, 'private/a': 'a' })
  await movingCopy(copy.root, async () => {
    copy.write({ '.quarnignore': 'build/\n' })
    vi.mocked(writeNeverShare).mockImplementation(() => {
      throw new Error('ENOSPC')
    })
    return {}
  })
  copy.write({ 'new.diary': 'd' })
  expect(await saveNow(copy.root)).toMatchObject({ ok: true, saved: true })
  expect([copy.saved('.quarnignore'), copy.saved('private/a'), copy.saved('new.diary')]).toEqual([
    'build/\n',
    null,
    null,
  ])
  vi.mocked(writeNeverShare).mockReset()
  expect(await saveNow(copy.root)).toMatchObject({ ok: true, saved: true })
  expect(copy.saved('.quarnignore')).toBe(`build/\n${LIST}`)
})

test('a sync that fails half way takes no rule off the list', async () => {
  const [ann, bob] = await sharedProject(cloud, 'Plans', { a: 'a' }, 'Ann', 'Bob')
  const send = async (copy: SharedCopy) => {
    expect(await copy.does(root => saveNow(root, 'edits'))).toMatchObject({ saved: true })
    expect(await copy.does(pushNow)).toMatchObject({ ok: true })
  }
  ann.write('.quarnignore', `${ann.read('.quarnignore')}${LIST}`)
  await send(ann)
  expect(await bob.does(root => syncNow(root))).toMatchObject({ ok: true })
  bob.write('private/diary', 'd')
  rmSync(join(ann.root, 'a'))
  ann.write('a/in', 'another text')
  await send(ann)
  bob.write('a', 'b')
  expect(await bob.does(root => saveNow(root))).toMatchObject({ saved: true })
  expect(await bob.does(async root => restoreVersion(root, (await saveSignature(root, '1'))!))).toMatchObject({
    ok: true,
  })
  expect(await bob.does(root => syncOnce(root, { mayTell: true }))).toMatchObject({ ok: false })
  expect(bob.read('.quarnignore')).toContain(LIST)
})
