import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { cp, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { readPartials, rememberPartial } from '../downloads/partial-downloads.ts'
import { loadProjects, resetForTests } from '../projects/projects-file.ts'
import { changeProjectPins, projectPins } from '../tags/save-pins.ts'
import { resetForTests as stopWatching } from '../watching/folder-watch.ts'
import { registerProject } from './add-folder.ts'
import { relocateProject } from './move-project.ts'

vi.mock('node:fs', async original => {
  const real = await original<typeof import('node:fs')>()
  // Every project here moves to another drive.
  const renameSync: typeof real.renameSync = (from, to) => {
    if (String(from).endsWith('/plans')) throw new Error('EXDEV')
    real.renameSync(from, to)
  }
  return { ...real, renameSync }
})
vi.mock('node:fs/promises', async original => {
  const real = await original<typeof import('node:fs/promises')>()
  return { ...real, cp: vi.fn(real.cp), rm: vi.fn(real.rm) }
})

afterEach(stopWatching)

test('a project that moves to another drive is listed there before its old folder goes', async () => {
  vi.stubEnv('VELLORAN_USER_DATA', tempFolder())
  resetForTests()
  const from = join(tempFolder(), 'plans')
  const to = join(tempFolder(), 'plans')
  mkdirSync(join(from, '.quarn'), { recursive: true })
  writeFileSync(join(from, 'a.txt'), 'one')
  registerProject(from, 'Plans')
  changeProjectPins(from, { op: 'toggle', sig: 'a1', by: 'person', who: 'you' })
  const aside = '.quarn/velloran-set-aside/a1-b2'
  rememberPartial({ path: join(from, aside), kind: 'set-aside', project: from, repository: '', bytes: 1, at: 1 })

  // Somebody goes on writing there until the folder has left its place.
  const copy = vi.mocked(cp).getMockImplementation()!
  const copyThenWrite: typeof copy = async (...args) => {
    await copy(...args)
    writeFileSync(join(from, 'a.txt'), 'two')
  }
  vi.mocked(cp).mockImplementationOnce(copyThenWrite).mockImplementationOnce(copyThenWrite)
  const away = join(dirname(from), '.velloran-moved-plans')
  const listed: string[] = []
  const remove = vi.mocked(rm).getMockImplementation()!
  vi.mocked(rm).mockImplementation(async (path, options) => {
    if (path === away) {
      listed.push(...loadProjects().projects.map(record => record.path))
      // Half a folder with its history would be a project whose files were deleted.
      expect(existsSync(join(away, '.quarn'))).toBe(false)
    }
    await remove(path, options)
  })
  expect(await relocateProject(from, to)).toEqual({ ok: true, path: to })
  expect(listed).toEqual([to])
  expect([existsSync(from), existsSync(away), readFileSync(join(to, 'a.txt'), 'utf8')]).toEqual([false, false, 'two'])
  expect(projectPins(to).pins).toHaveLength(1)
  expect(readPartials()).toMatchObject([{ path: join(to, aside), project: to }])
})

test('a project whose copying to another drive fails stays, and so does one of a like name', async () => {
  vi.stubEnv('VELLORAN_USER_DATA', tempFolder())
  resetForTests()
  const from = join(tempFolder(), 'plans')
  const to = join(tempFolder(), 'plans')
  for (const folder of [from, `${from}2`]) {
    mkdirSync(folder)
    writeFileSync(join(folder, 'a.txt'), 'one')
    registerProject(folder, folder)
  }
  vi.mocked(cp).mockRejectedValueOnce(new Error('the drive went away'))
  expect(await relocateProject(from, to)).toMatchObject({ ok: false, error: expect.stringContaining('went away') })
  expect([readFileSync(join(from, 'a.txt'), 'utf8'), existsSync(to)]).toEqual(['one', false])
  expect(await relocateProject(from, to)).toMatchObject({ ok: true })
  expect(loadProjects().projects.map(({ path }) => path)).toEqual([to, `${from}2`])
})

test('half a copy that a power cut left on another drive never has the name of the project, and goes with the next try', async () => {
  vi.stubEnv('VELLORAN_USER_DATA', tempFolder())
  resetForTests()
  const from = join(tempFolder(), 'plans')
  const to = join(tempFolder(), 'plans')
  mkdirSync(from)
  for (const name of ['a.txt', 'b.txt']) writeFileSync(join(from, name), name)
  registerProject(from, 'Plans')
  // The process is gone before it can clean up.
  vi.mocked(cp).mockImplementationOnce(async (_, target) => {
    mkdirSync(String(target))
    writeFileSync(join(String(target), 'a.txt'), '')
    throw new Error('cut')
  })
  const remove = vi.mocked(rm).getMockImplementation()!
  vi.mocked(rm).mockImplementation(async () => {})
  expect(await relocateProject(from, to)).toMatchObject({ ok: false })
  expect([existsSync(to), readdirSync(dirname(to)).length]).toEqual([false, 1])

  vi.mocked(rm).mockImplementation(remove)
  expect(await relocateProject(from, to)).toEqual({ ok: true, path: to })
  expect(readdirSync(dirname(to))).toEqual(['plans'])
  expect(readFileSync(join(to, 'a.txt'), 'utf8')).toBe('a.txt')
})
