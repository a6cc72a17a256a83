/*
 * Runs aroundRun with steps that write into one shared list, `told`, and compares that list with
 * the expected order. A small HTTP server stands in for the background service and writes into the
 * same list, so the moment a move is announced can be checked among the steps. Its port is
 * announced in a service file before the first test, because that is where a run looks for it.
 * Joined steps and the list are cleared after each test.
 */
import { writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { setVaultHost, vaultHost } from '../../install/vault-host.ts'
import { serviceFileIn } from '../service-calls/service-file.ts'
import { type AroundRun, aroundRun, joinAroundRuns, resetForTests, type StepName } from './around-runs.ts'

const told: string[] = []

/** A background service that only hears of copies that moved. */
const service = createServer((asked, answer) => {
  asked.on('data', body => {
    const { path, what } = JSON.parse(String(body))
    told.push(`${what} moved ${path}`)
  })
  // Answered only once the whole request is in, so the line is in `told` before the announcing run
  // can get its reply.
  asked.on('end', () => answer.end('{}'))
})

beforeAll(async () => {
  // Port 0 lets the system pick a free one, which is known only once the server listens; hence the
  // wait before `address()`.
  await new Promise<void>(done => service.listen(0, '127.0.0.1', done))
  const folder = tempFolder()
  setVaultHost({ ...vaultHost(), userDataDir: () => folder })
  const { port } = service.address() as AddressInfo
  const announced = { v: 1, pid: process.pid, port, token: 'secret', startedAt: Date.now() }
  writeFileSync(serviceFileIn(folder), JSON.stringify(announced))
})

afterAll(() => {
  setVaultHost(undefined)
  service.close()
})

afterEach(() => {
  resetForTests()
  told.length = 0
})

function joinAll(): void {
  // Joined from the last expected step to the first, so the order seen cannot come from the order
  // of joining.
  const steps: StepName[] = [
    'piece index',
    'own versions',
    'tags',
    'links',
    'linked push',
    'synced mark',
    'superposition record',
    'swaps',
  ]
  for (const step of steps) {
    joinAroundRuns(step, {
      before: () => void told.push(`before ${step}`),
      always: () => void told.push(`always ${step}`),
      succeeded: () => void told.push(step),
      failed: () => void told.push(`failed ${step}`),
    })
  }
}

async function run(args: string[], ok = true, offline = false): Promise<string[]> {
  told.length = 0
  await aroundRun('/copy', args, offline, async () => {
    told.push('run')
    return { ok, out: '' }
  })
  // One `always` line is enough to mark where the parts after the run begin; the others would only
  // lengthen the lists.
  return told.filter(step => !step.startsWith('always') || step === 'always swaps')
}

test('the steps around a sync keep their order, whoever joined first', async () => {
  joinAll()
  // `linked push` joined too but is missing here, as it does not concern a sync. The move is
  // announced before `piece index` has its turn.
  expect(await run(['sync'])).toEqual([
    'before swaps',
    'before superposition record',
    'before synced mark',
    'before links',
    'before tags',
    'before own versions',
    'before piece index',
    'run',
    'always swaps',
    'swaps',
    'superposition record',
    'synced mark',
    'links',
    'tags',
    'own versions',
    'sync moved /copy',
    'piece index',
  ])
})

// The verb is found behind leading options and their values: `me` belongs to `--identity`, and the
// `sync` behind `commit` is no verb. Listing branches moves nothing, so no move is announced.
test.each([
  [
    ['branch', 'switch', 'x'],
    ['swaps', 'branch switch moved /copy', 'piece index'],
  ],
  [
    ['--debug', 'push'],
    ['linked push', 'tags', 'push moved /copy', 'piece index'],
  ],
  [
    ['--identity', 'me', 'commit', 'sync'],
    ['commit moved /copy', 'piece index'],
  ],
  [['--json', 'branch', 'list'], ['piece index']],
])('%j concerns %j', async (args, steps) => {
  joinAll()
  expect((await run(args)).filter(step => !/^(before|always|run)/.test(step))).toEqual(steps)
})

test('after a failed run only what must be undone is', async () => {
  joinAll()
  // Seven `before` lines and `run` make the eight that are cut off. No move is announced, since
  // that belongs to the succeeded parts.
  const after = (await run(['sync'], false)).slice(8)
  expect(after[0]).toBe('always swaps')
  expect(after.every(step => /^(always|failed)/.test(step))).toBe(true)
})

test('a step that fails before the run keeps it from being made, and the earlier ones are undone', async () => {
  const swaps: AroundRun<string> = {
    before: ({ root }) => `lifted in ${root}`,
    always: (_, lifted) => void told.push(`restored: ${lifted}`),
  }
  joinAroundRuns('swaps', swaps)
  joinAroundRuns('superposition record', {
    before: () => {
      throw new Error('unreadable')
    },
  })
  // Had the run been made, its answer would be `was made` rather than `unreadable`.
  const answer = await aroundRun('/copy', ['sync'], false, () => Promise.reject(new Error('was made')))
  expect(answer).toEqual({ ok: false, out: 'unreadable' })
  expect(told).toEqual(['restored: lifted in /copy'])
})

test('a step that fails after the run changes neither its answer nor the next step', async () => {
  const complaint = vi.spyOn(console, 'error').mockImplementation(() => {})
  joinAroundRuns('links', {
    succeeded: () => {
      throw new Error('no disk')
    },
  })
  joinAroundRuns('tags', { succeeded: () => void told.push('tags') })
  const answer = await aroundRun('/copy', ['sync'], false, async () => ({ ok: true, out: 'done' }))
  expect(answer).toEqual({ ok: true, out: 'done' })
  expect(told).toEqual(['tags', 'sync moved /copy'])
  expect(complaint).toHaveBeenCalledWith('[vault] /copy: links after sync: no disk')
  complaint.mockRestore()
})

// The relative folder `new` is resolved against the root `/copy`. A clone announces no move, so
// `run` and the path are all that is told.
test('the steps of a clone are told the copy it wrote', async () => {
  joinAroundRuns('links', { succeeded: ({ copy }) => void told.push(copy) })
  await run(['clone', 'vellorans://host/x', 'new'])
  expect(told).toEqual(['run', '/copy/new'])
})
