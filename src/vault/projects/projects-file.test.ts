import { mkdirSync, readdirSync, readFileSync, rmdirSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { compileModule, runModule } from '../../../test/support/module-process.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { projectsPath } from '../engine/vault-paths.ts'
import type { ProjectRecord, ProjectsFile } from './project-record.ts'
import { changeProject, isPublished, loadProjects, projectsNow, resetForTests, saveProjects } from './projects-file.ts'

let data: string

beforeEach(() => {
  data = tempFolder()
  vi.stubEnv('VELLORAN_USER_DATA', data)
  resetForTests()
})

function onDisk(): ProjectsFile {
  return JSON.parse(readFileSync(projectsPath(), 'utf8'))
}

function lay(text: string): void {
  mkdirSync(dirname(projectsPath()), { recursive: true })
  writeFileSync(projectsPath(), text)
}

function layProjects(...records: Partial<ProjectRecord>[]): void {
  const projects = records.map(record => ({ path: '/a', name: 'a', addedAt: 1, ...record }))
  lay(JSON.stringify({ version: 8, projects }))
}

test('processes that change the registry at once lose nothing', async () => {
  layProjects({ path: '/shared', name: 'shared', vaultAt: 5 }, { path: '/gone', name: 'gone' })
  const worker = compileModule(`
    import { loadProjects, saveProjects, changeProject } from './src/vault/projects/projects-file.ts'
    const me = process.argv[2]
    for (let i = 0; i < 25; i++) {
      const file = loadProjects()
      file.projects.push({ path: '/' + me + i, name: me + i, addedAt: i })
      file.slugs = { ...file.slugs, [me + i]: 'slug' }
      if (me === 'a' && i === 9) file.projects = file.projects.filter(record => record.path !== '/gone')
      if (!saveProjects(file).ok) throw new Error('not saved')
      changeProject('/shared', record => { record['of-' + me] = i })
    }
  `)
  const workers = ['a', 'b', 'c', 'd']
  await Promise.all(workers.map(me => runModule(worker, [me], { VELLORAN_USER_DATA: data })))

  const file = onDisk()
  const added = workers.flatMap(me => Array.from({ length: 25 }, (_, i) => `/${me}${i}`))
  expect(file.projects.map(record => record.path).sort()).toEqual(['/shared', ...added].sort())
  expect(Object.keys(file.slugs ?? {}).length).toBe(100)
  expect(file.projects[0]).toMatchObject({ vaultAt: 5, 'of-a': 24, 'of-b': 24, 'of-c': 24, 'of-d': 24 })
})

type Change = (file: ProjectsFile) => void
const first = (file: ProjectsFile) => file.projects[0] as ProjectRecord & Record<string, unknown>

test.each<[string, Change, Change, unknown]>([
  [
    'a switch taken off here and a name given there',
    file => void delete first(file).autoPush,
    file => void (first(file).name = 'new'),
    [{ path: '/a', name: 'new', addedAt: 1 }],
  ],
  [
    'a field that this build does not know',
    file => void (first(file).icon = 'x'),
    file => void (first(file).unheard = [1]),
    [{ path: '/a', name: 'a', addedAt: 1, autoPush: true, icon: 'x', unheard: [1] }],
  ],
  [
    'the same field: the later save stands',
    file => void (first(file).name = 'mine'),
    file => void (first(file).name = 'theirs'),
    [{ path: '/a', name: 'mine', addedAt: 1, autoPush: true }],
  ],
  ['a project removed there and left alone here', () => {}, file => void (file.projects = []), []],
  [
    'a project removed there and renamed here',
    file => void (first(file).name = 'kept'),
    file => void (file.projects = []),
    [{ path: '/a', name: 'kept', addedAt: 1, autoPush: true }],
  ],
  [
    'a project removed here and renamed there',
    file => void (file.projects = []),
    file => void (first(file).name = 'b'),
    [],
  ],
])('two changes merge: %s', (_name, mine, theirs, projects) => {
  layProjects({ autoPush: true })
  const here = loadProjects()
  const there = loadProjects()
  theirs(there)
  saveProjects(there)
  mine(here)
  expect(saveProjects(here)).toEqual({ ok: true })
  expect(onDisk().projects).toEqual(projects)
  expect(here).toEqual(onDisk())
})

test('rows recorded for different repositories both stay, and a further save of one object merges with its last', () => {
  const here = loadProjects()
  here.slugs = { x: 'one' }
  saveProjects(here)
  const there = loadProjects()
  there.slugs = { ...there.slugs, y: 'two' }
  there.lastOpen = { path: '/there' }
  saveProjects(there)
  delete here.slugs.x
  saveProjects(here)
  expect(onDisk()).toEqual({ version: 8, projects: [], slugs: { y: 'two' }, lastOpen: { path: '/there' } })
})

test('a file of a newer build is read, and every save says why it was not made', () => {
  const text = JSON.stringify({ version: 9, projects: [{ path: '/a', name: 'a', addedAt: 1, vaultAt: 3 }], more: {} })
  lay(text)
  expect(isPublished('/a')).toBe(true)
  expect(isPublished('/a/')).toBe(false)
  expect(changeProject('/a', record => void (record.name = 'b'))).toEqual({
    ok: false,
    error: 'projects.json not saved: it is version 9, written by a newer Velloran than this one (8); update this one',
  })
  expect(readFileSync(projectsPath(), 'utf8')).toBe(text)
})

test('while the file cannot be read the last good read stands in and nothing is written over it', () => {
  layProjects({})
  const file = loadProjects()
  lay('{"projects": [')
  expect(loadProjects().projects.length).toBe(1)
  expect(saveProjects(file)).toMatchObject({ ok: false })
  expect(readFileSync(projectsPath(), 'utf8')).toBe('{"projects": [')
  rmSync(projectsPath())
  expect(saveProjects(file)).toEqual({ ok: true })
  expect(onDisk().projects.length).toBe(1)
})

test.each(['', '\0'.repeat(200), '{"version": 8, "projects": [{"pa'])(
  'a file that a power cut left as %j comes back whole with the next read that can write',
  damaged => {
    layProjects({ vaultAt: 5 }, { path: '/b', name: 'b' })
    changeProject('/a', record => void (record.name = 'new'))
    lay(damaged)
    resetForTests()
    const inTheWay = `${projectsPath()}.${process.pid}.tmp`
    mkdirSync(inTheWay)
    expect(projectsNow().projects.map(({ name }) => name)).toEqual(['new', 'b'])
    expect(changeProject('/b', record => void (record.icon = 'x'))).toMatchObject({ ok: false })
    rmdirSync(inTheWay)
    loadProjects()
    expect(onDisk().projects.map(({ name }) => name)).toEqual(['new', 'b'])
    expect(changeProject('/b', record => void (record.icon = 'x'))).toEqual({ ok: true })
    expect(onDisk().projects).toMatchObject([{ name: 'new', vaultAt: 5 }, { icon: 'x' }])
    const aside = readdirSync(dirname(projectsPath())).find(name => name.includes('unreadable'))!
    expect(readFileSync(join(dirname(projectsPath()), aside), 'utf8')).toBe(damaged)
  },
)

test('without a file there are no projects, also where the copy of it lies', () => {
  layProjects({ vaultAt: 5 })
  changeProject('/a', record => void (record.name = 'new'))
  rmSync(projectsPath())
  expect([projectsNow().projects, loadProjects().projects]).toEqual([[], []])
})

test('a damaged file is waited for only while somebody may be writing it', () => {
  lay('{"version": 8, "projects": [')
  utimesSync(projectsPath(), 1000, 1000)
  const begun = performance.now()
  for (let reads = 0; reads < 20; reads++) loadProjects()
  expect(performance.now() - begun).toBeLessThan(4000)
})

test('what is kept of projects is closed to the other people of the computer', () => {
  rmSync(dirname(projectsPath()), { recursive: true, force: true })
  expect(saveProjects(loadProjects())).toEqual({ ok: true })
  expect(statSync(dirname(projectsPath())).mode & 0o077).toBe(0)
})

test('a save that the disk refuses is answered, not thrown', () => {
  layProjects({})
  const file = loadProjects()
  first(file).name = 'new'
  mkdirSync(`${projectsPath()}.${process.pid}.tmp`)
  expect(saveProjects(file)).toEqual({
    ok: false,
    error: expect.stringContaining('your list of projects was not saved: '),
  })
  expect(onDisk().projects[0]?.name).toBe('a')
})

test('readers get one parsed object until the file changes', () => {
  layProjects({})
  const read = projectsNow()
  expect(projectsNow()).toBe(read)
  changeProject('/a', record => void (record.vaultAt = 7))
  expect([isPublished('/a'), isPublished('/b')]).toEqual([true, false])
})

test('a stand-in for a file that could not be read is not taken for the file itself', () => {
  layProjects({ vaultAt: 7 })
  const text = readFileSync(projectsPath(), 'utf8')
  const { atime, mtime } = statSync(projectsPath())
  // As when another program holds the file for a moment: nothing about it tells afterwards.
  const holds = (content: string) => {
    writeFileSync(projectsPath(), content)
    utimesSync(projectsPath(), atime, mtime)
  }
  holds('?'.repeat(text.length))
  expect(isPublished('/a')).toBe(false)
  holds(text)
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 10_000 })
  expect(isPublished('/a')).toBe(true)
  vi.useRealTimers()
})
