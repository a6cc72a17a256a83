import { readFileSync } from 'node:fs'
import { beforeAll, expect, test, vi } from 'vitest'
import { startCloud } from '../../../test/support/cloud.ts'
import { RESIDENT_ENGINE } from '../../../test/support/real-copy.ts'
import { type SharedCopy, teamProject } from '../../../test/support/shared-project.ts'
import { readJsonOr } from '../../base/json-file.ts'
import { settleSuperposition } from '../copy/clashes/settle.ts'
import { syncNow } from '../copy/moves/pull.ts'
import { restoreFile } from '../copy/moves/restore-file.ts'
import { saveNow } from '../copy/saves/asked-saves.ts'
import { pushNow } from '../copy/transfer/push-now.ts'
import { readPositionNow } from '../history/position.ts'
import { startVault } from '../start.ts'
import { drainSaveTags, projectStickyTags, saveTagsWait } from './sticky-tags.ts'
import { readCopy } from './tag-copy.ts'

const cloud = await startCloud()
beforeAll(() => {
  Object.assign(process.env, RESIDENT_ENGINE)
  startVault()
})

/** The words of every tagged save, by the message of the save. */
async function taggedSaves(copy: SharedCopy, saves: Map<string, string>): Promise<unknown> {
  expect(await copy.does(syncNow)).toMatchObject({ ok: true })
  return readCopy(copy.root)!.saves.map(({ save, tags }) => [saves.get(save), tags])
}

test.each([
  ['at once', {}],
  ['later', { pushes: { times: 1, whenBehind: 'later' }, landAfterMs: 500 }],
])('sticky words land on the save they were made for when its push is merged %s', async (_, switches) => {
  const copies = await teamProject(cloud, 'Words', { 'a.txt': 'a\n', 'b.txt': 'b\n' }, 'Ann', 'Bob')
  const [ann, bob] = copies
  const saves = new Map<string, string>()
  const save = async (copy: SharedCopy, path: string) => {
    copy.write(path, `by ${copy.name}\n`)
    expect(await copy.does(root => saveNow(root, copy.name))).toMatchObject({ ok: true, saved: true })
    saves.set((await copy.does(readPositionNow))!.revision, copy.name)
  }
  expect(bob.does(root => projectStickyTags(root, { words: ['By Bob'], parents: ['who'] }))).toMatchObject({
    sticky: [{ word: 'by bob', parents: ['who'] }],
  })
  await save(ann, 'a.txt')
  expect(await ann.does(pushNow)).toMatchObject({ ok: true })
  await save(bob, 'b.txt')
  await cloud.switches(switches)
  expect(await bob.does(pushNow)).toMatchObject({ ok: true })
  await cloud.clear()
  expect(saveTagsWait(bob.root)).toBe(false)
  expect(await taggedSaves(ann, saves)).toEqual([['Bob', []]])
  expect(readCopy(ann.root)!.saves[0]!.parented).toMatchObject([{ parents: ['who'], tags: ['by bob'] }])
})

test('sticky words come on the saves that a restore, a merge and a settled clash make, and on no others', async () => {
  const [ann, bob] = await teamProject(cloud, 'Each', { 'a.txt': 'a\n' }, 'Ann', 'Bob')
  const first = (await bob.does(readPositionNow))!.revision
  bob.does(root => projectStickyTags(root, { words: ['mine'] }))
  const waiting = `${bob.root}/.quarn/velloran-save-tags-pending.json`
  const marked = () => readJsonOr(waiting, { saves: [] }).saves.length + (readCopy(bob.root)?.saves.length ?? 0)
  const save = async (copy: SharedCopy, text: string) => {
    copy.write('a.txt', text)
    expect(await copy.does(root => saveNow(root, text))).toMatchObject({ saved: true })
  }
  await save(ann, 'hers')
  expect(await ann.does(pushNow)).toMatchObject({ ok: true })
  await save(bob, 'his')
  expect(marked()).toBe(1)
  expect(await bob.does(syncNow)).toMatchObject({ ok: true })
  const kept = marked()
  expect(await bob.does(root => settleSuperposition(root, ['a.txt'], 'kept'))).toMatchObject({ ok: true })
  expect(marked()).toBe(kept + 1)
  expect(await bob.does(root => restoreFile(root, 'a.txt', first))).toMatchObject({ ok: true })
  expect(marked()).toBe(kept + 2)
})

test('sticky words that a busy vault did not take go with the next push', async () => {
  const [ann] = await teamProject(cloud, 'Busy', { 'a.txt': 'a\n' }, 'Ann')
  ann.does(root => projectStickyTags(root, { words: ['mine'] }))
  ann.write('a.txt', 'b\n')
  expect(await ann.does(root => saveNow(root, 'b'))).toMatchObject({ saved: true })
  await cloud.rule({ path: '/tags', method: 'POST', times: 2, status: 503 })
  for (const isWaiting of [true, false]) {
    expect(await ann.does(pushNow)).toMatchObject({ ok: true })
    expect(saveTagsWait(ann.root)).toBe(isWaiting)
  }
})

test('the words of a save that is made while others are sent are not forgotten', async () => {
  const [ann] = await teamProject(cloud, 'Late', { 'a.txt': 'a\n' }, 'Ann')
  ann.does(root => projectStickyTags(root, { words: ['mine'] }))
  const save = async (text: string) => {
    ann.write('a.txt', text)
    expect(await ann.does(root => saveNow(root, text))).toMatchObject({ saved: true })
  }
  await save('b')
  expect(await ann.does(pushNow)).toMatchObject({ ok: true })
  await save('c')
  await cloud.clear()
  await cloud.rule({ path: '/tags', method: 'POST', delayMs: 60_000 })
  const going = ann.does(root => drainSaveTags(root))
  const asked = async () =>
    expect((await cloud.requests()).some(({ method, path }) => method === 'POST' && path.endsWith('/tags'))).toBe(true)
  await vi.waitFor(asked, 60_000)
  await save('d')
  await cloud.goOn()
  await going
  const { saves } = JSON.parse(readFileSync(`${ann.root}/.quarn/velloran-save-tags-pending.json`, 'utf8'))
  expect(saves).toHaveLength(2)
})

test('the words of a save that is made while another one is on its way wait for its own push', async () => {
  const [ann] = await teamProject(cloud, 'Next', { 'a.txt': 'a\n' }, 'Ann')
  ann.does(root => projectStickyTags(root, { words: ['mine'] }))
  const save = async (text: string) => {
    ann.write('a.txt', text)
    expect(await ann.does(root => saveNow(root, text))).toMatchObject({ saved: true })
  }
  await save('b')
  await cloud.clear()
  await cloud.rule({ path: '/land', times: 1, delayMs: 60_000 })
  const pushing = ann.does(pushNow)
  await cloud.pushHeld()
  await save('c')
  await cloud.goOn()
  expect(await pushing).toMatchObject({ ok: true })
  expect(saveTagsWait(ann.root)).toBe(true)
  expect(await ann.does(pushNow)).toMatchObject({ ok: true })
  expect(saveTagsWait(ann.root)).toBe(false)
})
