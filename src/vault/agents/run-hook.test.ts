import { readFileSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { afterEach, expect, test, vi } from 'vitest'
import { type FakeService, fakeService } from '../../../test/support/fake-service.ts'
import { become, newPerson } from '../../../test/support/person.ts'
import { serviceFileIn } from '../service-calls/ask-service.ts'
import { hooksState, saveHooksState } from './hooks-state.ts'
import { hookOutput } from './run-hook.ts'

const cleo = newPerson('Cleo')
become(cleo)
const answerHere = vi.fn(async () => 'from here')
let service: FakeService | undefined
afterEach(() => {
  service?.end()
  answerHere.mockClear()
})

test('the service answers, and hears of the folder that the agent did not name', async () => {
  service = await fakeService(cleo, { '/v1/hook-cmd': { ok: true, stdout: 'from the service: ü' } })
  expect(await hookOutput('codex', 'SessionStart', '{"session_id":"s"}', answerHere)).toBe('from the service: ü')
  const payload = { session_id: 's', cwd: process.cwd() }
  expect(service.asked).toMatchObject([{ body: { client: 'codex', event: 'SessionStart', payload } }])
  expect(answerHere).not.toHaveBeenCalled()
})

test.each([
  ['codex', 'SessionStart', '', 'from here'],
  ['codex', 'UserPromptSubmit', '{}', ''],
  ['codex', 'SessionStart', 'no JSON', ''],
  ['codex', 'Nothing', '{}', ''],
  // Cursor passes nothing on when a file was edited.
  ['cursor', 'afterFileEdit', '{"file_path":"/a"}', ''],
])('without a service %s at %s with "%s" hears "%s"', async (client, event, payload, heard) => {
  expect(await hookOutput(client, event, payload, answerHere)).toBe(heard)
})

test('a failure of ours is nothing to an agent', async () => {
  answerHere.mockRejectedValueOnce(new Error('broken'))
  expect(await hookOutput('codex', 'SessionStart', '{}', answerHere)).toBe('')
})

test('while the hooks are off nothing is told, whatever an agent runs', async () => {
  service = await fakeService(cleo, { '/v1/hook-cmd': { ok: true, stdout: 'from the service' } })
  saveHooksState({ ...hooksState(), off: true })
  expect(await hookOutput('codex', 'SessionStart', '{}', answerHere)).toBe('')
  expect(service.asked).toEqual([])
  saveHooksState({ ...hooksState(), off: false })
})

test('nothing is told to whoever has the port of a service that is gone', async () => {
  service = await fakeService(cleo, { '/v1/hook-cmd': { ok: true, stdout: 'not ours' } })
  const file = serviceFileIn(cleo.userData)
  writeFileSync(file, JSON.stringify({ ...JSON.parse(readFileSync(file, 'utf8')), pid: 4_194_999 }))
  expect(await hookOutput('codex', 'SessionStart', '{}', answerHere)).toBe('from here')
  expect(service.asked).toEqual([])
})

test('an agent waits for a service that hangs once, and nowhere that it reads no answer', async () => {
  const { port, close } = await silentListener()
  writeFileSync(serviceFileIn(cleo.userData), JSON.stringify({ v: 1, pid: process.pid, port, token: 'x' }))
  const timers = vi.spyOn(globalThis, 'setTimeout')
  const waitsAt = async (event: string) => {
    timers.mockClear()
    await hookOutput('codex', event, '{}', answerHere)
    return Math.max(...timers.mock.calls.map(([, ms = 0]) => ms))
  }
  const waits = [await waitsAt('Stop'), await waitsAt('SessionEnd'), await waitsAt('UserPromptSubmit')]
  expect(waits).toEqual([250, 1000, 250])
  timers.mockRestore()
  close()
})

async function silentListener(): Promise<{ port: number; close(): void }> {
  const server = createServer(() => {})
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  return { port: (server.address() as AddressInfo).port, close: () => server.close() }
}
