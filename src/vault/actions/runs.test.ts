/*
 * Checks how runs from the history and from the vault become one list, and how a single log is
 * found in it. The first tests call `laidTogether` on plain rows; the others go through `runsOf`
 * and `runLogOf` with a host whose `fetch` answers from a table, so no network is needed.
 */
import { expect, test } from 'vitest'
import type { RunnerHost } from './runner-host.ts'
import { laidTogether, type RunRow, runLogOf, runsOf } from './runs.ts'

const ID = 'a'.repeat(32)
/**
 * Without a number the `run` key is left out altogether, as in a real row that still waits for
 * one. Every row shares `queued_at` 100, so the run number decides among them unless a test says
 * otherwise.
 */
const row = (run: number | undefined, state: string, more: Partial<RunRow> = {}): RunRow => ({
  action: 'build',
  branch: 'b1',
  branch_name: 'main',
  ...(run !== undefined && { run }),
  state,
  made: null,
  why: null,
  machine: null,
  attempts: 1,
  seconds: null,
  queued_at: 100,
  started_at: null,
  finished_at: null,
  ...more,
})
const states = (rows: RunRow[]) => rows.map(({ run, state }) => [run, state])
const entry = { action: 'build', branch: 'b1', branch_name: 'main' }

test('what the vault has in flight is laid over the history', () => {
  // Run 7 is still going in the history while the vault already has 8 as current, so 7 must come
  // out as ended.
  const history = [row(7, 'running'), row(6, 'ok'), row(5, 'ended')]
  const live = [
    {
      ...entry,
      current: { run: 8, state: 'claimed', at: 200_900 },
      waiting: { state: 'waiting', at: 200_000 },
      ended: { run: 5, outcome: 'stale', why: 'moved', attempts: 3 },
    },
    { ...entry, action: 'deploy', ended: { run: 2, outcome: 'expired' } },
  ]
  // Both live times fall in second 200 (200,900 and 200,000 ms), and in a tie the run without a
  // number stands first. Deploy run 2 has no queue time, which counts as 0 and puts it last.
  expect(states(laidTogether(history, live))).toEqual([
    [undefined, 'waiting'],
    [8, 'running'],
    [7, 'ended'],
    [6, 'ok'],
    [5, 'failed'],
    [2, 'expired'],
  ])
})

test('a run the history knows the end of keeps it', () => {
  const live = [{ ...entry, ended: { run: 6, outcome: 'failed' } }]
  expect(states(laidTogether([row(6, 'ok')], live))).toEqual([[6, 'ok']])
})

/** A runner's way out, with the cloud's answers by the end of their address. */
function hostAnswering(answers: Record<string, { status?: number; body: unknown }>): RunnerHost {
  const ask = async (address: string) => {
    // The first matching end wins, so a longer end such as a full log route must stand before the
    // plain `/log` in the table.
    const found = Object.entries(answers).find(([end]) => address.endsWith(end))?.[1]
    if (!found) throw new Error('no connection')
    const text = typeof found.body === 'string' ? found.body : JSON.stringify(found.body)
    return new Response(text, { status: found.status ?? 200 })
  }
  return {
    vaultHttps: () => 'https://vault',
    apiOrigin: () => 'https://api',
    session: () => 'key',
    vaultJwt: async () => 'token',
    forgetJwt: () => {},
    fetch: ask as typeof fetch,
  } as unknown as RunnerHost
}

test('one source that fails is said beside the rows of the other, and two end the question', async () => {
  // The history's address ends in the project id, not in `/runs`, so it finds no answer and fails
  // as a lost connection would.
  const live = { '/runs': { body: { runs: [{ ...entry, current: { run: 1, state: 'offered' } }] } } }
  expect(await runsOf(hostAnswering(live), ID)).toMatchObject({
    ok: true,
    behind: 'up to six minutes',
    history_error: 'the api could not be reached: no connection',
    runs: [{ run: 1, state: 'offered' }],
  })
  expect(await runsOf(hostAnswering({}), ID)).toMatchObject({
    ok: false,
    code: 'offline',
    error: 'the vault could not be reached: no connection',
  })
})

test('a log is found by its number, with its action or branch where that is not enough', async () => {
  const runs = [row(3, 'ok'), row(3, 'failed', { action: 'test', why: 'step 1 exited 2' }), row(4, 'running')]
  const host = hostAnswering({
    [`project=${ID}`]: { body: { runs } },
    '/runs': { body: { runs: [{ ...entry, current: { run: 4, state: 'claimed' } }] } },
    '/runs/build/b1/3/log': { body: 'made it\n' },
    '/log': { status: 404, body: '' },
  })
  const ask = (run: number, options = {}) => runLogOf(host, ID, run, options)
  expect(await ask(3, { action: 'build', branch: 'Main' })).toMatchObject({ ok: true, log: 'made it\n' })
  expect(await ask(3)).toMatchObject({
    code: 'ambiguous',
    error: expect.stringContaining('build on main, or test on main'),
  })
  expect(await ask(3, { action: 'test' })).toMatchObject({
    code: 'no_log',
    error: 'test run 3 kept no log (failed: step 1 exited 2)',
  })
  // Run 4 is current in the vault too, so it stays running and the 404 for its log is told as
  // "still going".
  expect(await ask(4)).toMatchObject({ error: expect.stringContaining('still going') })
  expect(await ask(9, { branch: 'x' })).toMatchObject({
    code: 'not_found',
    error: expect.stringContaining('no run 9 on x'),
  })
  expect(await ask(2.5)).toMatchObject({ code: 'bad_request' })
})
