/*
 * Drives the handlers for saving, staging, pushing, clashes and never-share rules by channel name,
 * and checks the answers as well as what ends up in the saves and on disk. The cloud, Ann, the
 * page and the recording shell are set up once and shared, so what the page was told and what was
 * opened add up over the tests. Each test works in a project or folder of its own, which keeps
 * their saves apart.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { askingPage } from '../../test/support/asking-page.ts'
import { member, startCloud } from '../../test/support/cloud.ts'
import { writeAt } from '../../test/support/folder-with.ts'
import { hostedProject } from '../../test/support/hosted-project.ts'
import { become } from '../../test/support/person.ts'
import { ASIDE, clashingCopy, realCopy } from '../../test/support/real-copy.ts'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { grantFolder } from '../app/ask-before-changing.ts'
import { savingChannels } from '../channels/saving.ts'
import { startVault } from '../vault/index.ts'
import { savingHandlers } from './saving.ts'

const cloud = await startCloud()
const ann = member(cloud, 'Ann')
become({ ...ann, env: { ...ann.env, VELLORAN_MIN_FREE_BYTES: '0' } })
startVault()

const page = askingPage()
const opened: string[] = []
const selected: string[] = []
/**
 * Notes the paths instead of opening anything, so a test can tell a folder that was opened from an
 * item that was only selected.
 */
const shell = {
  openPath: async (path: string) => void opened.push(path),
  showInFolder: (path: string) => void selected.push(path),
}
// The saving handlers need nothing of the desktop but its `shell`; `as never` gets the small
// object past the type check.
page.has(savingChannels, savingHandlers({ shell } as never))

test('a save takes what was staged unless the page asks for everything, and answers with all projects', async () => {
  const { root, write, saved } = realCopy(ann, 'staged')
  write({ 'a.txt': 'a', 'b.txt': 'b' })
  expect(await page.ask('vault:stage', root, ['a.txt'])).toEqual({ ok: true, staged: 1 })
  // The text 'true' and the unknown key `yes` do not count as asking for everything: only the
  // staged a.txt is saved, and b.txt still reads as null further down.
  const state = await page.ask('vault:save-now', root, null, { all: 'true', yes: 1 })
  expect(state).toMatchObject({ saved: { ok: true, saved: true, number: 1 } })
  expect(state.projects).toContainEqual(expect.objectContaining({ path: root, versionCount: 1 }))
  // For the next call the process stands inside the project, and the save fails all the same, so
  // the working folder does not replace the path. If it did, b.txt would be in a save and the
  // check below would not find null. The folder is put back because the whole process shares it.
  const before = process.cwd()
  process.chdir(root)
  expect(await page.ask('vault:save-now', '', null, { all: true })).toMatchObject({ saved: { ok: false } })
  process.chdir(before)
  expect(['a.txt', 'b.txt'].map(saved)).toEqual(['a', null])
  // The boolean does count, so b.txt goes in although nobody staged it.
  await page.ask('vault:save-now', root, undefined, { all: true })
  expect(saved('b.txt')).toBe('b')
})

test('of a file staged in part, the page learns how many of its blocks are chosen', async () => {
  const { root, save, write } = realCopy(ann, 'parts')
  const lines = Array.from({ length: 30 }, (_, at) => `line ${at}`)
  save('first', { 'a.txt': lines.join('\n'), 'b.txt': 'b' })
  // Entries 2 and 25 of the 30 change. They lie far enough apart to make two blocks, which is the
  // `of: 2` below.
  write({ 'a.txt': lines.with(2, 'new').with(25, 'new').join('\n'), 'b.txt': 'new' })
  const { files } = await page.ask<{ files: { blocks: { id: string }[] }[] }>('vault:blocks', root, ['a.txt'])
  // Picks the first block of a.txt by its id. The choice for b.txt is an object instead of a list
  // of ids, and the answer then names a.txt alone as staged.
  const choices = { 'a.txt': [files[0]!.blocks[0]!.id], 'b.txt': { lines: '1-2' } }
  expect(await page.ask('vault:stage-pick', root, choices)).toMatchObject({ ok: true, staged: [{ path: 'a.txt' }] })
  expect(await page.ask('vault:staged', root)).toMatchObject({ ok: true, parts: { 'a.txt': { picked: 1, of: 2 } } })
})

test('a push tells how far it is once the page has asked to hear of it, also when it asked twice', async () => {
  const { folder } = await hostedProject(cloud, ann, 'pushed', { 'a.txt': 'a' })
  // Writes new text before each save, so that each push has something to send.
  const send = async (text: string) => {
    writeAt(join(folder, 'a.txt'), text)
    await page.ask('vault:save-now', folder, 'new', { all: true })
    return page.ask('vault:push-now', folder, { bringBack: [''] })
  }
  expect(await send('a2')).toMatchObject({ pushed: { ok: true, outcome: 'sent' } })
  // Nobody has subscribed yet, so the first push went through without a word to the page.
  expect(page.told).toEqual([])
  // Both calls answer true, but the second must not add a second listener: the one push below
  // would then give two 'sent' events instead of one.
  for (let times = 0; times < 2; times++) expect(await page.ask('vault:push-progress-subscribe')).toBe(true)
  await send('a3')
  const sent = page.heard('vault:push-progress').filter(event => (event as { phase: string }).phase === 'sent')
  expect(sent).toEqual([expect.objectContaining({ path: folder })])
})

test('a clash is settled with a word as people write it, and with no other', async () => {
  const { root, text } = clashingCopy(ann, 'clash')
  const unknown = { ok: false, error: 'kept, other, mine, theirs, both or file?' }
  // An unknown word is answered with the words that are taken, and a.txt stays an open clash, as
  // the next line shows.
  expect(await page.ask('vault:settle', root, [], 'ours', {})).toEqual(unknown)
  expect(await page.ask('vault:superposed', root)).toMatchObject({ ok: true, open: [{ path: 'a.txt' }] })
  // Capitals and a blank at the end do not matter. No path is named, yet the clash in a.txt is
  // settled and the file set aside is gone.
  expect(await page.ask('vault:settle', root, [], 'Mine ', {})).toMatchObject({ ok: true })
  expect([text('a.txt'), text(ASIDE)]).toEqual(['hers\n', null])
})

test('files of a save land only in folders that are open to the page, and the folder opens', async () => {
  const { root, save } = realCopy(ann, 'got')
  save('first', { 'a.txt': 'a' })
  const folder = tempFolder('out')
  const get = (name: string, more = {}) =>
    page.ask('vault:get-files', root, { only: ['a.txt'], to: join(folder, name), ...more })
  const error = 'refused: a folder is made only inside a project or a folder you opened'
  expect(await get('secret')).toEqual({ ok: false, error, files: [] })
  expect(existsSync(join(folder, 'secret'))).toBe(false)
  grantFolder(folder)
  // With `open: false` the file is written but not shown, which is why 'quiet' is in neither of
  // the two lists below.
  expect(await get('quiet', { open: false })).toMatchObject({ ok: true, files: ['a.txt'] })
  expect(await get('shown')).toMatchObject({ ok: true })
  // A Mac would start it as a program.
  expect(await get('tool.app')).toMatchObject({ ok: true })
  expect([opened, selected]).toEqual([[join(folder, 'shown')], [join(folder, 'tool.app')]])
  // Git would run them there.
  expect(await get('.git/hooks')).toMatchObject({ ok: false, error: 'not done: you cancelled it' })
})

test('rules of what is never shared are written only into projects, and emptied only by an empty list', async () => {
  const folder = tempFolder('elsewhere')
  const error = "that folder is not one of this machine's projects"
  expect(await page.ask('vault:set-ignore-rules', folder, ['*.log'])).toEqual({ ok: false, error })
  expect(existsSync(join(folder, '.quarnignore'))).toBe(false)
  const { root, write, text } = realCopy(ann, 'rules')
  write({ '.quarnignore': '*.log\n' })
  // A missing list must not pass for an empty one, which would wipe the rules. The call throws and
  // the file keeps its `*.log`.
  await expect(page.ask('vault:set-ignore-rules', root, null)).rejects.toThrow('no list')
  expect(text('.quarnignore')).toBe('*.log\n')
  expect(await page.ask('vault:set-ignore-rules', root, [])).toMatchObject({ ok: true, rules: [] })
})

test('what was saved before it came on the never-share list is told, and leaves the saves without leaving this disk', async () => {
  const { folder } = await hostedProject(cloud, ann, 'named-late', { 'a.txt': 'a', 'notes/b.txt': 'b' })
  const { rules } = await page.ask<{ rules: string[] }>('vault:ignore-rules', folder)
  // The list that is sent replaces the old one as a whole, so the rules there already go along
  // with the new one.
  await page.ask('vault:set-ignore-rules', folder, [...rules, 'notes/'])
  // The new rule alone does not take the folder out of the saves. It is told as `stillSaved` until
  // the page asks for just that.
  expect(await page.ask('vault:ignore-rules', folder)).toMatchObject({ stillSaved: ['notes'] })
  // No rule names a.txt, so it is not in `stillSaved` and the request is refused.
  expect(await page.ask('vault:ignore-path', folder, 'a.txt')).toMatchObject({ ok: false })
  expect(await page.ask('vault:ignore-path', folder, 'notes')).toMatchObject({ ok: true, left: ['notes/b.txt'] })
  expect(await page.ask('vault:ignore-rules', folder)).toMatchObject({ stillSaved: [] })
  expect([existsSync(join(folder, 'notes/b.txt')), existsSync(join(folder, 'a.txt'))]).toEqual([true, true])
})
