import { beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { setAutoPush } from '../copy/transfer/auto-push.ts'
import { clearRemoteGone, markRemoteGone } from './gone-on-vault.ts'
import { lastOpenFor, markOpened } from './last-opened.ts'
import { setProjectIcon, setProjectIconSeed } from './project-icon.ts'
import { changeProject, loadProjects, saveProjects } from './projects-file.ts'

beforeEach(() => {
  vi.stubEnv('VELLORAN_USER_DATA', tempFolder())
  const file = loadProjects()
  file.projects.push({ path: '/a', name: 'a', addedAt: 1, autoVersion: true }, { path: '/b', name: 'b', addedAt: 1 })
  saveProjects(file)
})

const record = () => loadProjects().projects[0]

test('an icon keeps whole characters and an empty one goes', () => {
  setProjectIcon('/a', ' 🦊🦉x ')
  setProjectIconSeed('/a', ' a b/c_1 ')
  expect(record()).toMatchObject({ icon: '🦊🦉', iconSeed: 'abc_1' })
  setProjectIcon('/a', ' ')
  expect(record()).not.toHaveProperty('icon')
  expect(setProjectIcon('/none', 'x')).toEqual({ ok: false, error: 'project not found' })
})

test('opening a project again within a minute writes nothing, opening another in between does', () => {
  vi.useFakeTimers({ toFake: ['Date'], now: 1_000_000 })
  const opened = () => [record()?.openedAt, lastOpenFor(loadProjects()).path]
  markOpened('/a')
  vi.setSystemTime(1_030_000)
  markOpened('/a')
  expect(opened()).toEqual([1_000_000, '/a'])
  markOpened('/b')
  markOpened('/a')
  expect(opened()).toEqual([1_030_000, '/a'])
  vi.useRealTimers()
})

test('a switch that is off and a mark that holds no more leave the record', () => {
  changeProject('/a', project => void (project.vaultAt = 1))
  setAutoPush('/a', true)
  markRemoteGone('/a')
  expect(record()).toMatchObject({ autoPush: true, remoteGoneAt: expect.any(Number) })
  setAutoPush('/a', false)
  clearRemoteGone('/a')
  expect(Object.keys(record() ?? {})).toEqual(['path', 'name', 'addedAt', 'autoVersion', 'vaultAt'])
})

test('an answer from before the cloud copy came back, or was left, does not have it gone', () => {
  markRemoteGone('/a', 1000)
  expect(record()).not.toHaveProperty('remoteGoneAt')
  changeProject('/a', project => void (project.vaultAt = 2000))
  markRemoteGone('/a', 1000)
  expect(record()).not.toHaveProperty('remoteGoneAt')
  markRemoteGone('/a', 3000)
  expect(record()).toHaveProperty('remoteGoneAt')
})
