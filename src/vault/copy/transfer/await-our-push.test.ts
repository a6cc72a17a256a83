/*
 * Checks that a push still noted as queued holds nobody up when no background service is there to
 * make it.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '../../../../test/support/temp-folder.ts'
import { loadProjects, saveProjects } from '../../projects/projects-file.ts'
import { awaitOurPush } from './await-our-push.ts'

beforeEach(() => void vi.stubEnv('VELLORAN_USER_DATA', tempFolder('data')))

test('nobody waits for a push that a background service was to make which is gone', async () => {
  const file = loadProjects()
  // Without a `pendingVerdict` there is nothing to wait for after the queue, and `unpushedAt`
  // stays because the push is still owed.
  file.projects.push({ path: '/plans', name: 'plans', addedAt: 1, unpushedAt: 1, lastPush: { at: 2, state: 'queued' } })
  saveProjects(file)
  await awaitOurPush('/plans')
  expect(loadProjects().projects).toMatchObject([{ unpushedAt: 1 }])
}, 10_000)
