import { expect, test, vi } from 'vitest'
import { startCloud } from '../../../test/support/cloud.ts'
import { hostedProject } from '../../../test/support/hosted-project.ts'
import { member } from '../../../test/support/member.ts'
import { startVault } from '../start.ts'
import { openServiceBell } from './service-bell.ts'

test('changes of tags that may have been missed are left for the vault to tell', async () => {
  const cloud = await startCloud()
  const { folder, id } = await hostedProject(cloud, member(cloud, 'Ann'), 'plans', { 'a.txt': 'a' })
  startVault()
  const opened = vi.fn()
  const bell = openServiceBell({ path: folder, name: 'plans', repository: id }, ({ kind, error }) => {
    if (kind === 'open') opened(error !== undefined)
  })
  await vi.waitFor(() => expect(opened.mock.calls).toEqual([[false]]), 120_000)
  expect(bell.tagsSince!(0)).toMatchObject({ since: 0 })
  // The vault asks for a new connection, and then has no answer for a moment.
  await cloud.rule({ method: 'GET', path: '/tags', status: 503 })
  await cloud.change('ring', { project: id, frame: { kind: 'reconnect' } })
  await vi.waitFor(() => expect(opened.mock.calls).toEqual([[false], [true]]), 120_000)
  expect(bell.open).toBe(true)
  expect(bell.tagsSince!(0)).toBeNull()
  bell.close()
})
