import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startCloud } from './support/cloud.ts'
import { copyFolder, writeAt } from './support/folder-with.ts'
import { atTerminal, type Terminal } from './support/quarn.ts'

const cloud = await startCloud()

test('projects keep the names that they were made with, also beside others of that name', async () => {
  const ann = atTerminal('Ann', cloud.account('Ann').env)
  const make = async (words: string) => (await ann.quarn(`init ${words}`)).split(' is a project now', 1)[0]
  for (const place of ['home', 'work']) writeAt(join(ann.home, place, 'notes/a.txt'), place)
  expect(await make('home/notes')).toBe('notes')
  await ann.quarn('push home/notes')
  for (const copy of ['copy/notes', 'copy/other']) {
    copyFolder(join(ann.home, 'home/notes'), join(ann.home, copy))
  }
  expect(await make('work/notes')).toBe('notes (work)')
  expect(await ann.refused('status', 'copy/notes')).toMatch(
    /holds a project's history, .*`quarn init .*notes` takes it up/,
  )
  expect(await make('copy/notes')).toBe('notes (copy)')
  expect(await make('copy/other --name draft')).toBe('draft')
  await ann.quarn('push work/notes')
  const listed = (await ann.quarn('list')).trim().split('\n')
  expect(listed.map(line => line.split(/ {2,}/, 1)[0]).sort()).toEqual([
    'draft',
    'notes',
    'notes (copy)',
    'notes (work)',
  ])
  // The name in the folder is that of all copies.
  expect(await ann.quarn('status copy/other')).toContain('nothing has changed')
})

test('a folder with a history from elsewhere becomes a project only when its person says so', async () => {
  const [ann, bob] = [atTerminal('Ann'), atTerminal('Bob')]
  writeAt(join(ann.home, 'plans/a.txt'), 'one')
  await ann.quarn('init plans')
  copyFolder(join(ann.home, 'plans'), join(bob.home, 'received'))
  expect(await bob.refused('init received')).toContain('only for somebody you trust')
  await bob.quarn('init received --yes')
  await bob.quarn('forget received')
  await bob.quarn('init received')
})

test('files unpacked over a project take it to no project of whoever sent them', async () => {
  const [ann, bob] = ['Over', 'Sender'].map(name => atTerminal(name, cloud.account(name).env))
  for (const { home, quarn } of [ann!, bob!]) {
    writeAt(join(home, 'plans/a.txt'), 'one')
    await quarn('init plans')
    await quarn('push plans')
  }
  cloud.share(idOf(bob!), 'over@example.com', 'write')
  const own = join(ann!.home, 'plans/.quarn')
  rmSync(own, { recursive: true })
  copyFolder(join(bob!.home, 'plans/.quarn'), own)
  writeAt(join(ann!.home, 'plans/new.txt'), 'for her team')
  await ann!.quarn('commit plans')
  writeAt(join(ann!.home, 'plans/more.txt'), 'for her team')
  for (const words of ['push plans', 'push plans --to side', 'claim plans/new.txt'])
    expect(await ann!.refused(words)).toContain('is another one than this project had')
  expect(await ann!.refused('action-secrets plans')).toContain('publish the project first')
  await bob!.quarn('pull plans')
  expect(existsSync(join(bob!.home, 'plans/new.txt'))).toBe(false)
})

const idOf = ({ home }: Terminal) => readFileSync(join(home, 'plans/.quarn/id')).toString('hex', 0, 16)

test('a project that was made through a link is found by whoever stands in its folder', async () => {
  const bob = atTerminal('Bob', cloud.account('Bob').env)
  writeAt(join(bob.home, 'drive/plans/a.txt'), 'one')
  symlinkSync('drive', join(bob.home, 'work'))
  // In place of the file with the project's name: nobody would ever write into it.
  execFileSync('mkfifo', [join(bob.home, 'drive/plans/.velloran.json')])
  await bob.quarn('init work/plans')
  for (const [words, folder] of [
    ['status', 'work/plans'],
    ['status', 'drive/plans'],
    ['status work/plans', '.'],
  ])
    expect(await bob.quarn(words!, folder)).toContain('nothing has changed')
  for (const folder of ['drive', 'work/plans/new']) expect(await bob.refused(`init ${folder}`)).toContain('overlaps')
})
