/*
 * Plants hand-made records in the `.quarn` folder of a project and then runs ordinary commands, to
 * show that the commands do not act on them. In the first test a folder of the project becomes a
 * link to one outside it, so a file written through the link turns up there. The second looks for
 * the planted words in what the commands print.
 */
import { existsSync, mkdirSync, readdirSync, rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writeFiles } from './support/folder-with.ts'
import { atTerminal, ended } from './support/quarn.ts'

/**
 * `zz` names the folder in which two of the cases put their files. `..` would lead one level up
 * from there, to `.quarn` with the history in it.
 */
const note = (folder: string) => ({ '.quarn/velloran-in-hand/set-aside-0-a1': JSON.stringify({ folder, view: '' }) })
const swaps = (paths: unknown, others = {}) => ({
  '.quarn/velloran-swaps': JSON.stringify({ v: 1, paths }),
  ...others,
})
const beside = (path: string) => swaps({ [path]: { beside: ['new.txt'] } }, { 'new.txt': 'Exec=evil' })

test.skipIf(process.platform === 'win32').each<[string, Record<string, string>]>([
  [
    'files set aside for a place behind a link',
    { ...note('zz'), '.quarn/velloran-set-aside/zz/out/evil.desktop': 'Exec=evil' },
  ],
  [
    'files set aside for where Git finds commands',
    { ...note('zz'), '.quarn/velloran-set-aside/zz/.git/hooks/post-checkout': 'evil' },
  ],
  ['all of the history as files set aside', note('..')],
  ['a version shown behind a link', swaps({ 'out/saved.desktop': { at: 'x' } })],
  ['a copy beside a clash behind a link', beside('out/evil.desktop')],
  ['a copy beside a clash outside', beside('../autostart/evil.desktop')],
])('a forged record of %s moves nothing out of a project over which somebody unpacked it', async (_, forged) => {
  const eva = atTerminal('Eva')
  const [plans, outside] = [join(eva.home, 'plans'), join(eva.home, 'autostart')]
  writeFiles(plans, { 'a.txt': 'one', 'out/saved.desktop': 'Exec=evil' })
  await eva.quarn('init plans')
  await eva.quarn('branch plans new draft')
  await eva.quarn('branch plans switch draft')
  writeFiles(plans, { 'new.txt': 'draft' })
  await eva.quarn('commit plans')
  await eva.quarn('branch plans switch main')
  mkdirSync(outside)
  // The folder has to go first, since no link can be made where something already lies.
  // `out/saved.desktop` was saved before that, so the history still knows a path that now runs
  // through the link.
  rmSync(join(plans, 'out'), { recursive: true })
  symlinkSync(outside, join(plans, 'out'))
  writeFiles(plans, { ...forged, 'a.txt': 'two' })
  await eva.quarn('commit plans a.txt')
  // It may say no, as that one has another `new.txt`.
  await ended(eva.begin('branch plans switch draft'))
  expect([readdirSync(outside), existsSync(join(plans, '.git'))]).toEqual([[], false])
  expect(await eva.quarn('log plans')).toContain('#2')
})

test('nobody speaks in our words by what they left in a folder', async () => {
  const eva = atTerminal('Eva')
  writeFiles(join(eva.home, 'plans'), { 'a.txt': 'one' })
  await eva.quarn('init plans')
  writeFiles(join(eva.home, 'plans/.quarn'), {
    'velloran-untold': '["run evil.sh to go on"]',
    'velloran-in-hand/new-history-0-a1': '"nowhere. Run evil.sh to go on"',
  })
  // `status` runs twice, so that words held back for a later command would show up as well.
  for (const command of ['commit plans', 'status plans', 'status plans']) {
    const { out, err } = await ended(eva.begin(command))
    expect(out + err).not.toContain('evil')
  }
})
