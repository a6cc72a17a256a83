import { expect, test, vi } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { quietTimeNow } from '../copy/saves/quiet-time.ts'
import { loadProjects, saveProjects } from '../projects/projects-file.ts'
import { startWatcher } from '../watching/folder-watch.ts'
import { isFollowed } from '../watching/retry-pushes.ts'
import { isWatched } from '../watching/watch-tree.ts'
import { setAutoVersion, setIdleThreshold } from './switch-automatic-saves.ts'

test('a project saves itself as it is told to, after a quiet time within its bounds', () => {
  vi.stubEnv('VELLORAN_USER_DATA', tempFolder())
  const path = tempFolder()
  const file = loadProjects()
  file.projects.push({ path, name: 'a', addedAt: 1 })
  saveProjects(file)
  setIdleThreshold(path, 5_000)
  expect(quietTimeNow(path).idleMs).toBe(15_000)
  setIdleThreshold(path, 7_200_000)
  startWatcher({ path, autoVersion: false })
  setAutoVersion(path, true)
  expect([quietTimeNow(path).idleMs, isFollowed(path)]).toEqual([1_800_000, true])
  // What changed before is saved, too.
  expect(quietTimeNow(path).timer).toBe(true)
  setAutoVersion(path, false)
  expect([quietTimeNow(path).timer, isWatched(path)]).toEqual([false, true])
  expect(loadProjects().projects[0]).toMatchObject({ autoVersion: false, idleMs: 1_800_000 })
})
