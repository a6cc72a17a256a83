import { writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { resolve } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { setVaultHost, vaultHost } from '../../install/vault-host.ts'
import { AROUND_ENGINE_RUNS } from '../around-engine-runs.ts'
import { serviceFileIn } from '../service-calls/ask-service.ts'
import { positionMemo } from './copy-memos.ts'
import { aroundRun, aroundStep, HISTORY_MOVED, resetForTests, setAroundRuns } from './engine-run.ts'

/**
 * Emptied in place between tests, because the service and the recorders hold on to this very
 * array.
 */
const told: string[] = []

/** A background service that only hears of copies that moved. */
const service = createServer((asked, answer) => {
  asked.on('data', body => {
    const { path, what } = JSON.parse(String(body))
    told.push(`${what} moved ${path}`)
  })
  asked.on('end', () => answer.end('{}'))
})

beforeAll(async () => {
  // Port 0 lets the system choose a free port, so it can be read only once the service listens.
  // The file written below is how the announcing code finds it.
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

/** The steps of the running program, in their order and for their runs, which only say that they ran. */
function joinAll(): void {
  const telling = AROUND_ENGINE_RUNS.map(({ name, concerns }) => ({
    name,
    concerns,
    before: () => void told.push(`before ${name}`),
    always: () => void told.push(`always ${name}`),
    succeeded: () => void told.push(name),
    failed: () => void told.push(`failed ${name}`),
  }))
  // The announcing step stays real, so its line in the list comes from the service over HTTP and
  // not from a recorder.
  setAroundRuns(telling.map(step => (step.name === HISTORY_MOVED.name ? HISTORY_MOVED : step)))
}

const always = () => true

async function run(args: string[], ok = true, offline = false): Promise<string[]> {
  told.length = 0
  await aroundRun('/copy', args, offline, async () => {
    told.push('run')
    return { ok, out: '' }
  })
  // Of the parts that run however a run ended, only the one of swaps is kept, to keep the expected
  // lists short. The filter also makes a copy, which later clearing does not touch.
  return told.filter(step => !step.startsWith('always') || step === 'always swaps')
}

test('the steps around a sync keep their order', async () => {
  joinAll()
  // All parts before the run go down the list, and so do those after it; nothing is unwound in
  // reverse. The announcement has no part before the run, and its place ahead of the piece index
  // shows that the next step waits until it was delivered.
  expect(await run(['sync'])).toEqual([
    'before same history',
    'before own list',
    'before rewound files',
    'before leftovers',
    'before swaps',
    'before secrets',
    'before superposition record',
    'before never-share list',
    'before obeyed files',
    'before synced mark',
    'before links',
    'before files from links',
    'before tags',
    'before own versions',
    'before files that others open',
    'before piece index',
    'run',
    'always swaps',
    'same history',
    'own list',
    'rewound files',
    'leftovers',
    'swaps',
    'secrets',
    'superposition record',
    'never-share list',
    'obeyed files',
    'synced mark',
    'links',
    'files from links',
    'tags',
    'own versions',
    'files that others open',
    'sync moved /copy',
    'piece index',
  ])
})

// The verb has to be found behind leading flags and their values: in the third case "me" belongs
// to --identity, and the "sync" after commit is a mere argument that must not bring in the steps
// of a sync. Listing branches moves nothing, so no announcement arrives.
test.each([
  [
    ['branch', 'switch', 'x'],
    [
      'same history',
      'own list',
      'rewound files',
      'swaps',
      'secrets',
      'never-share list',
      'obeyed files',
      'files from links',
      'files that others open',
      'branch switch moved /copy',
      'piece index',
    ],
  ],
  [
    ['--debug', 'push'],
    ['same history', 'actions that run here', 'linked push', 'tags', 'push moved /copy', 'piece index'],
  ],
  [
    ['--identity', 'me', 'commit', 'sync'],
    ['commit moved /copy', 'words on every save', 'piece index'],
  ],
  [['--json', 'branch', 'list'], ['piece index']],
])('%j concerns %j', async (args, steps) => {
  joinAll()
  expect((await run(args)).filter(step => !/^(before|always|run)/.test(step))).toEqual(steps)
})

test('after a failed run only what must be undone is', async () => {
  joinAll()
  const told = await run(['sync'], false)
  const after = told.slice(told.indexOf('run') + 1)
  // The parts for every ending run for the whole list before any part for failure does, so swaps
  // comes first here.
  expect(after[0]).toBe('always swaps')
  expect(after.every(step => /^(always|failed)/.test(step))).toBe(true)
})

test('a step that fails before the run keeps it from being made, and the earlier ones are undone', async () => {
  setAroundRuns([
    aroundStep({
      name: 'swaps',
      concerns: always,
      before: ({ root }) => `lifted in ${root}`,
      // Gets what its own first part answered, here "lifted in /copy".
      always: (_, lifted) => void told.push(`restored: ${lifted}`),
    }),
    {
      name: 'superposition record',
      concerns: always,
      before: () => {
        // This step never counts as begun, so only the earlier one has its closing part run.
        throw new Error('unreadable')
      },
    },
  ])
  // Were the run made after all, its rejection would put "was made" in the answer instead of
  // "unreadable".
  const answer = await aroundRun('/copy', ['sync'], false, () => Promise.reject(new Error('was made')))
  expect(answer).toEqual({ ok: false, out: 'unreadable' })
  expect(told).toEqual(['restored: lifted in /copy'])
})

test('the steps after a run, also after a failed one, read anew where the copy stands', async () => {
  const look = () => void told.push(positionMemo.has(resolve('/copy')) ? 'kept from during the run' : 'reads anew')
  setAroundRuns([{ name: 'own versions', concerns: always, always: look }])
  for (const ok of [true, false])
    await aroundRun('/copy', ['sync'], false, async () => {
      const value = Promise.resolve({ position: null, leftOut: [] })
      // Plants a remembered position while the run is under way, as a reader in the middle of it
      // could. It must be forgotten before the first step after the run looks, whether the run
      // succeeded or failed.
      positionMemo.set(resolve('/copy'), { at: Date.now(), value })
      return { ok, out: '' }
    })
  expect(told).toEqual(['reads anew', 'reads anew'])
})

test('a step that fails after the run changes neither its answer nor the next step', async () => {
  // Keeps the expected complaint out of the test output and records it for the check below.
  const complaint = vi.spyOn(console, 'error').mockImplementation(() => {})
  setAroundRuns([
    {
      name: 'links',
      concerns: always,
      succeeded: () => {
        throw new Error('no disk')
      },
    },
    { name: 'tags', concerns: always, succeeded: () => void told.push('tags') },
  ])
  const answer = await aroundRun('/copy', ['sync'], false, async () => ({ ok: true, out: 'done' }))
  expect(answer).toEqual({ ok: true, out: 'done' })
  expect(told).toEqual(['tags'])
  expect(complaint).toHaveBeenCalledWith('[vault] /copy: links after sync: no disk')
  complaint.mockRestore()
})

test('the steps of a clone are told the copy it wrote', async () => {
  setAroundRuns([{ name: 'links', concerns: always, succeeded: ({ copy }) => void told.push(copy) }])
  // The clone's destination is taken relative to the folder it runs in, so "new" in /copy becomes
  // /copy/new. For other verbs the copy is the root itself.
  await run(['clone', 'vellorans://host/x', 'new'])
  expect(told).toEqual(['run', '/copy/new'])
})
