/*
 * Runs showInApp, uiAnswer and agentSay against a fake service that gives canned answers by path
 * and records what it was asked. The tests share `service`, which is ended after each one because
 * later tests begin by expecting none.
 */
import { afterEach, expect, test } from 'vitest'
import { type FakeService, fakeService } from '../../../test/support/fake-service.ts'
import { become, newPerson } from '../../../test/support/person.ts'
import { agentSay } from '../agents/agents-at-work.ts'
import { showInApp, UI_NOT_OPEN, uiAnswer } from './show-in-app.ts'

const cleo = newPerson('Cleo')
become(cleo)
let service: FakeService | undefined
afterEach(() => service?.end())

// Only `shown: true` passes unchanged. `{ ok: true }` lacks it, so its `ok` is overwritten with
// false and the default error filled in; an array is turned away before its fields are read.
test.each([
  [
    { ok: true, shown: true, yes: false },
    { ok: true, shown: true, yes: false },
  ],
  [{ shown: false }, UI_NOT_OPEN],
  [
    { ok: false, shown: false, error: 'nobody answered', timedOut: true },
    { ok: false, shown: false, error: 'nobody answered', timedOut: true },
  ],
  [[], UI_NOT_OPEN],
  [{ ok: true }, UI_NOT_OPEN],
])('an answer %j of the application is told as %j', async (given, told) => {
  service = await fakeService(cleo, { '/v1/ui': given })
  expect(await showInApp({ confirm: 'runner-on' })).toEqual(told)
  // The id argument is spread last, so '7' replaces 'forged'.
  await uiAnswer('7', { shown: true, id: 'forged' })
  expect(service.asked).toMatchObject([
    { path: '/v1/ui', body: { ask: { confirm: 'runner-on' } } },
    { path: '/v1/ui-done', body: { id: '7', shown: true } },
  ])
})

test('without a service, and with an older one, the person hears what to do', async () => {
  expect(await showInApp({})).toEqual(UI_NOT_OPEN)
  // With no answer given for `/v1/ui`, the 404 branch is reached.
  service = await fakeService(cleo)
  expect(await showInApp({})).toMatchObject({ shown: false, error: expect.stringContaining('restart Velloran') })
})

test('an MCP session is said by its client and id', async () => {
  // A blank session is refused; a real one succeeds even with no service.
  expect(await agentSay('start', { client: 'codex', session: ' ' })).toMatchObject({ ok: false, running: false })
  expect(await agentSay('start', { client: 'codex', session: 's' })).toEqual({ ok: true, running: false })
  service = await fakeService(cleo, { '/v1/agent': { session: { client: 'codex', session: 's' } } })
  // The canned session has no name, so one is added.
  expect(await agentSay('end', { client: 'codex', session: 's', cwd: '/p/../q' })).toMatchObject({
    session: { name: expect.stringMatching(/^[a-z]+-[a-z]+-[0-9a-f]{3}$/) },
  })
  expect(service.asked).toMatchObject([{ body: { client: 'codex', session: 's', cwd: '/q', kind: 'end' } }])
})
