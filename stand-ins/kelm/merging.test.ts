import { chmodSync, cpSync, existsSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { type EngineCopy, newProject } from '../../test/support/engine.ts'
import { tempFolder } from '../../test/support/temp-folder.ts'

const MERGE = ['--identity', 'Bob <bob@example.com>', 'branch', 'merge', 'other', '--message', 'take the other']

/** A copy on `main` whose branch `other` began at the first save; both have saves of their own. */
async function twoBranches(
  first: Record<string, string>,
  other: Record<string, string | null>,
  main: Record<string, string | null>,
): Promise<EngineCopy> {
  const copy = await newProject()
  await copy.save('first', first)
  await copy.run('branch', 'create', 'other')
  await copy.run('branch', 'switch', 'other')
  await copy.save('on the other', other)
  await copy.run('branch', 'switch', 'main')
  await copy.save('on main', main)
  return copy
}

const stagedLines = async (copy: EngineCopy) => (await copy.run('status')).out.split('Changes staged for commit:\n')[1]

test('two branches that changed different files merge into one save', async () => {
  const copy = await twoBranches(
    { 'a.txt': '1', 'b.txt': '1', 'gone.txt': '1' },
    { 'a.txt': '2', 'gone.txt': null, 'same.txt': 'both' },
    { 'b.txt': '2', 'same.txt': 'both' },
  )
  copy.write({ 'edited.txt': 'not saved yet' })
  expect((await copy.run(...MERGE)).out).toContain('0 conflicted')
  expect([copy.read('a.txt'), copy.read('b.txt')]).toEqual(['2', '2'])
  expect(copy.names()).toEqual(['a.txt', 'b.txt', 'edited.txt', 'same.txt'])
  const [merged] = await copy.records('revisionHistoryEntry', 'history', '1')
  const [other] = await copy.records('revisionHistoryEntry', 'history', '1', '--branch', 'other')
  expect(merged).toMatchObject({ revisionNumber: 3, parent: [expect.anything(), other?.revision] })
  expect((await copy.run(...MERGE)).out).toContain('Already on branch main')
})

test('a file that one side deleted is gone, also when the other side had deleted it and brought it back', async () => {
  const copy = await twoBranches(
    { 'a.txt': '1', 'b.txt': '1', 'c.txt': '1' },
    { 'a.txt': null, 'b.txt': null },
    { 'a.txt': null },
  )
  await copy.save('back on main', { 'a.txt': '1' })
  await copy.run('branch', 'switch', 'other')
  await copy.save('back on the other', { 'b.txt': '1' })
  await copy.run('branch', 'switch', 'main')
  await copy.save('deleted on main', { 'b.txt': null })
  expect((await copy.run(...MERGE)).out).toContain('0 conflicted')
  expect(copy.names()).toEqual(['c.txt'])
})

test.each([
  ['the other branch', { 'in/a.txt': null, 'in/b.txt': null, 'to/a.txt': '1', 'to/b.txt': '2' }, { 'in/a.txt': 'new' }],
  ['this branch', { 'in/a.txt': 'new' }, { 'in/a.txt': null, 'in/b.txt': null, 'to/a.txt': '1', 'to/b.txt': '2' }],
])('what somebody wrote goes along into a folder that %s gave another name', async (_, other, main) => {
  const copy = await twoBranches({ 'in/a.txt': '1', 'in/b.txt': '2' }, other, main)
  expect((await copy.run(...MERGE)).out).toContain('0 conflicted')
  expect([existsSync(join(copy.root, 'in/a.txt')), copy.read('to/a.txt')]).toEqual([false, 'new'])
})

test('a file of the project is never taken for a side of a clash', async () => {
  const own = 'of the project\n'
  const copy = await twoBranches({ 'a.txt': 'old', 'a.txt~base': own }, { 'a.txt': 'theirs' }, { 'a.txt': 'mine' })
  copy.write({ 'a.txt~mine': 'not saved\n' })
  expect((await copy.run(...MERGE)).out).toContain('1 conflicted')
  expect(['base', 'mine', 'theirs'].map(side => copy.read(`a.txt~${side}`))).toEqual([own, 'not saved\n', 'theirs'])
  await copy.run('branch', 'merge', 'abort')
  expect(copy.names()).toEqual(['a.txt', 'a.txt~base', 'a.txt~mine'])
})

test('a clash of a file whose name leaves no room for another beside it waits like any other', async () => {
  const name = `${'名'.repeat(82)}.txt`
  const copy = await twoBranches({ [name]: 'old' }, { [name]: 'theirs' }, { [name]: 'mine' })
  expect((await copy.run(...MERGE)).out).toContain('1 conflicted')
  expect(copy.names()).toEqual([name, `${name}~base`, `${name}~mine`])
})

test('a clash waits in the folder until each file is unstaged and staged by name', async () => {
  const copy = await twoBranches(
    { 'a.txt': 'old\n', 'b.txt': '1' },
    { 'a.txt': 'theirs\n', 'b.txt': null, 'new.txt': 'new' },
    { 'a.txt': 'mine', 'b.txt': '2' },
  )
  const before = (await copy.run('status')).out
  expect((await copy.run(...MERGE)).out).toContain('2 conflicted')
  const status = (await copy.run('status')).out
  expect(status).toMatch(/^Pending merge, incoming revision \w{64}$/m)
  expect(status).toContain('A new.txt\nChanges in conflict:\nM a.txt (M)!\nM b.txt (D)!')
  expect(copy.read('a.txt')).toBe('<<<<<<< mine\nmine\n=======\ntheirs\n>>>>>>> theirs\n')
  expect(copy.names()).toEqual([
    'a.txt',
    'a.txt~base',
    'a.txt~mine',
    'a.txt~theirs',
    'b.txt',
    'b.txt~base',
    'b.txt~mine',
    'new.txt',
  ])
  // Neither the whole folder nor a file that was not unstaged takes the marks into a save.
  await copy.run('unstage', '.')
  await copy.run('stage', '.', '--scan')
  await copy.run('stage', 'a.txt')
  expect((await copy.run('commit', 'no')).out).toContain('still in conflict')
  expect((await copy.run('sync')).out).toContain('staged state')

  await copy.run('branch', 'merge', 'abort')
  expect((await copy.run('status')).out).toBe(before)
  expect([copy.read('a.txt'), copy.read('b.txt'), copy.names()]).toEqual(['mine', '2', ['a.txt', 'b.txt']])

  await copy.run(...MERGE)
  const [other] = await copy.records('revisionHistoryEntry', 'history', '1', '--branch', 'other')
  await copy.run('reset', 'b.txt', '--revision', String(other?.revision))
  copy.write({ 'a.txt': 'mine' })
  for (const path of ['a.txt', 'b.txt']) {
    await copy.run('unstage', path)
    await copy.run('stage', path)
  }
  expect(await stagedLines(copy)).toBe('D b.txt\nA new.txt')
  await copy.run('commit', 'settled')
  expect(await copy.records('revisionHistoryEntry', 'history', '1')).toMatchObject([
    { parent: [expect.anything(), other?.revision] },
  ])
})

test('a merge in which this side wins everywhere still ends with a save', async () => {
  const copy = await twoBranches({ 'a.txt': '1' }, { 'a.txt': '2' }, { 'a.txt': '3' })
  await copy.run(...MERGE)
  copy.write({ 'a.txt': '3' })
  await copy.run('unstage', 'a.txt')
  await copy.run('stage', 'a.txt')
  expect((await copy.run('commit', 'mine')).status).toBe(0)
  expect((await copy.run('status')).out).not.toContain('Pending merge')
})

test.each([
  ['an edited file', { 'a.txt': 'unsaved' }, 'File has local changes: a.txt (incoming size 1)'],
  ['a new file where one would come', { 'in.txt': 'unsaved' }, 'File has local changes: in.txt (incoming size 2)'],
])('%s stops a merge and a switch before anything moves', async (_, edit, words) => {
  const copy = await twoBranches(
    { 'a.txt': '1', 'b.txt': '1' },
    { 'a.txt': '2', 'b.txt': '2', 'in.txt': '22' },
    { 'c.txt': '3' },
  )
  copy.write(edit)
  const before = [(await copy.run('status')).out, copy.names(), copy.read('b.txt')]
  for (const args of [MERGE, ['branch', 'switch', 'other']]) {
    const { status, out } = await copy.run(...args)
    expect(status).not.toBe(0)
    expect(out).toContain(words)
  }
  expect([(await copy.run('status')).out, copy.names(), copy.read('b.txt')]).toEqual(before)
  expect(await copy.records('fileDiff', 'diff')).toHaveLength(1)
})

test('a switch turns folders into files and back, and keeps other edits', async () => {
  const copy = await twoBranches(
    { 'x/y.txt': '1', 'x/z.txt': '1', n: '1' },
    { x: null, n: null, 'n/m': '2' },
    { 'c.txt': '3' },
  )
  // The other branch has no folder x/, and a folder n/ where main has a file.
  await copy.run('branch', 'switch', 'other')
  await copy.save('a file', { x: 'now a file' })
  copy.write({ 'own.txt': 'unsaved' })
  await copy.run('branch', 'switch', 'main')
  expect(copy.names()).toEqual(['c.txt', 'n', 'own.txt', 'x'])
  expect([copy.names('x'), copy.read('n')]).toEqual([['y.txt', 'z.txt'], '1'])
  await copy.run('branch', 'switch', 'other')
  expect([copy.read('x'), copy.read('n/m'), copy.read('own.txt')]).toEqual(['now a file', '2', 'unsaved'])
})

test('who may run a file is merged apart from what it holds', async () => {
  const copy = await newProject()
  await copy.save('base', { 'run.sh': '1', 'b.txt': 'b' })
  await copy.run('branch', 'create', 'other')
  chmodSync(join(copy.root, 'run.sh'), 0o755)
  await copy.save('marked')
  const marks = () => statSync(join(copy.root, 'run.sh')).mode & 0o111
  await copy.run('branch', 'switch', 'other')
  expect(marks()).toBe(0)
  await copy.save('changed', { 'run.sh': '2' })
  expect((await copy.run('branch', 'merge', 'main')).out).toContain('0 conflicted')
  expect([copy.read('run.sh'), marks(), (await copy.run('diff')).out]).toEqual(['2', 0o111, ''])
  await copy.run('branch', 'switch', 'main')
  await copy.save('clashing', { 'run.sh': '3' })
  expect((await copy.run('branch', 'merge', 'other')).out).toContain('1 conflicted')
  expect(marks()).toBe(0o111)
})

test.skipIf(process.platform === 'win32')(
  'a file stays closed to others, or open to a group, whatever comes into it',
  async () => {
    const copy = await newProject()
    await copy.save('1', { 'login.ini': '1', 'table.csv': '1', 'run.sh': '1' })
    const modes = { 'login.ini': 0o600, 'table.csv': 0o664, 'run.sh': 0o700 }
    for (const [name, mode] of Object.entries(modes)) chmodSync(join(copy.root, name), mode)
    await copy.save('2', { 'login.ini': '2', 'table.csv': '2', 'run.sh': '2' })
    await copy.run('sync', '1')
    const modeOf = (name: string) => statSync(join(copy.root, name)).mode & 0o777
    expect(Object.keys(modes).map(modeOf)).toEqual([0o600, 0o664, 0o600])
    await copy.run('sync', '2')
    expect(Object.keys(modes).map(modeOf)).toEqual(Object.values(modes))
  },
)

test('no file is written or removed through a link that leads out of the copy', async () => {
  const copy = await twoBranches(
    { 'in/a.txt': '1', 'in/b.txt': '1' },
    { 'in/a.txt': '2', 'in/b.txt': null },
    { 'c.txt': '3' },
  )
  const outside = tempFolder('outside')
  cpSync(join(copy.root, 'in'), outside, { recursive: true })
  rmSync(join(copy.root, 'in'), { recursive: true })
  symlinkSync(outside, join(copy.root, 'in'))
  expect((await copy.run('branch', 'switch', 'other')).out).toContain('File has local changes: in/a.txt')
  expect((await copy.run('sync', '1', '--reset')).status).toBe(0)
  expect(copy.names('in')).toEqual(['a.txt', 'b.txt'])
  expect((await copy.run('branch', 'switch', 'other')).status).toBe(0)
  expect([copy.read('in/a.txt'), readFileSync(join(outside, 'a.txt'), 'utf8')]).toEqual(['2', '1'])
  expect(readdirSync(outside)).toEqual(['a.txt', 'b.txt'])
})
