import { beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import * as fields from './project-fields.ts'
import { loadProjects, saveProjects } from './projects-file.ts'

beforeEach(() => {
  vi.stubEnv('VELLORAN_USER_DATA', tempFolder())
  const file = loadProjects()
  file.projects.push({ path: '/a', name: 'a', addedAt: 1, autoVersion: true }, { path: '/b', name: 'b', addedAt: 1 })
  saveProjects(file)
})

const record = () => loadProjects().projects[0]

test('an icon keeps whole characters and an empty one goes', () => {
  fields.setProjectIcon('/a', ' 🦊🦉x ')
  fields.setProjectIconSeed('/a', ' a b/c_1 ')
  expect(record()).toMatchObject({ icon: '🦊🦉', iconSeed: 'abc_1' })
  fields.setProjectIcon('/a', ' ')
  expect(record()).not.toHaveProperty('icon')
  expect(fields.setProjectIcon('/none', 'x')).toEqual({ ok: false, error: 'project not found' })
})

test('opening a project again within a minute writes nothing, opening another in between does', () => {
  vi.useFakeTimers({ toFake: ['Date'], now: 1_000_000 })
  const opened = () => [record()?.openedAt, fields.lastOpenFor(loadProjects()).path]
  fields.markOpened('/a')
  vi.setSystemTime(1_030_000)
  fields.markOpened('/a')
  expect(opened()).toEqual([1_000_000, '/a'])
  fields.markOpened('/b')
  fields.markOpened('/a')
  expect(opened()).toEqual([1_030_000, '/a'])
  vi.useRealTimers()
})

test('a switch that is off and a mark that holds no more leave the record', () => {
  fields.setAutoPush('/a', true)
  fields.markRemoteGone('/a')
  expect(record()).toMatchObject({ autoPush: true, remoteGoneAt: expect.any(Number) })
  fields.setAutoPush('/a', false)
  fields.clearRemoteGone('/a')
  expect(Object.keys(record() ?? {})).toEqual(['path', 'name', 'addedAt', 'autoVersion'])
})

test('an answer from before the cloud copy came back does not have it gone', () => {
  const file = loadProjects()
  file.projects[0]!.vaultAt = 2000
  saveProjects(file)
  fields.markRemoteGone('/a', 1000)
  expect(record()).not.toHaveProperty('remoteGoneAt')
  fields.markRemoteGone('/a', 3000)
  expect(record()).toHaveProperty('remoteGoneAt')
})
