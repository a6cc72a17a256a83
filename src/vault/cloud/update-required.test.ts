import { readFileSync, writeFileSync } from 'node:fs'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startCloud } from '../../../test/support/cloud.ts'
import { become, newPerson } from '../../../test/support/person.ts'
import { clientHeaders } from './client-identity.ts'
import { resetForTests as resetOrigins } from './origins.ts'
import {
  checkClientFloor,
  compareVersions,
  floorRefusal,
  keptFloorPath,
  onUpdateRequired,
  refusedByFloor,
  resetForTests,
} from './update-required.ts'

const HOUR = 3_600_000
const cloud = await startCloud()

beforeEach(async () => {
  become(newPerson('Ann'))
  Object.assign(process.env, cloud.env)
  resetOrigins()
  resetForTests()
  await cloud.clear()
})
afterEach(() => void vi.unstubAllEnvs())

const asks = async () => (await cloud.requests()).length

test('a client below the minimum may not sync, and everybody who listens hears it once', async () => {
  vi.stubEnv('VELLORAN_CLIENT_SURFACE', 'cli')
  await cloud.switches({ clientFloor: { minimum: '9.0.0', message: 'Time to update.', how: null } })
  const told: string[] = []
  onUpdateRequired(({ minimum }) => told.push(minimum))
  expect(await floorRefusal()).toEqual({
    ok: false,
    code: 'update_required',
    error: 'Time to update. Update it: npm i -g @velloranfiles/cli@latest  (or bun add -g @velloranfiles/cli@latest).',
  })
  const refused = (minimum: string) => new Response(JSON.stringify({ minimum }), { status: 426 })
  expect(await refusedByFloor(refused('9.0.0'))).toBe(true)
  expect(await refusedByFloor(refused('9.1.0'))).toBe(true)
  expect(await refusedByFloor(new Response('{}', { status: 401 }))).toBe(false)
  onUpdateRequired(({ minimum }) => told.push(`late ${minimum}`))
  expect(told).toEqual(['9.0.0', '9.1.0', 'late 9.1.0'])
  expect(await asks()).toBe(1)
})

test.each([
  ['4 minutes old', 4 / 60, '0.0.1', 0],
  ['2 days old', 48, '9.0.0', 1],
  ['8 days old', 192, null, 1],
])('a kept answer %s', async (_, hours, judged, requests) => {
  const kept = { at: Date.now() - hours * HOUR, minimum: judged ?? '9.0.0' }
  writeFileSync(keptFloorPath()!, JSON.stringify(kept))
  const state = await checkClientFloor()
  expect(state?.minimum).toBe(judged === '9.0.0' ? judged : undefined)
  await vi.waitFor(async () => expect(await asks()).toBe(requests), 120_000)
  const refreshed = () => expect(JSON.parse(readFileSync(keptFloorPath()!, 'utf8')).minimum).toBeNull()
  if (requests > 0) await vi.waitFor(refreshed, 120_000)
})

test('a cloud that cannot say stops nobody, and is not asked again at once', async () => {
  await cloud.rule({ path: '/api/client/floor', html: '<p>maintenance</p>' })
  expect([await floorRefusal(), await floorRefusal(), await asks()]).toEqual([null, null, 1])
})

test.each([
  ['1.10.0', '1.9.9', 1],
  ['2.0.0-beta.1', '2.0.0', 0],
  ['1.2', '1.2.0', 0],
  ['0.0.0-dev', '0.0.1', -1],
])('%s beside %s', (one, other, order) => {
  expect(compareVersions(one, other)).toBe(order)
})

test.each([
  [{}, /^velloran-desktop\/0\.1\.0 \(\w+; installer\)$/],
  [{ VELLORAN_CLIENT_SURFACE: ' mcp ', VELLORAN_CLIENT_VERSION: '3.1.4' }, /^velloran-mcp\/3\.1\.4 \(\w+; npm\)$/],
  [{ VELLORAN_CLIENT_CHANNEL: 'Beta-2' }, /; beta-2\)$/],
  [{ VELLORAN_CLIENT_CHANNEL: 'two words' }, /; installer\)$/],
])('the client names itself with %o', (env, name) => {
  for (const [variable, value] of Object.entries(env)) vi.stubEnv(variable, value)
  expect(clientHeaders()['x-velloran-client']).toMatch(name)
})
