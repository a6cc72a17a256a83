import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { startCloud } from '../../../test/support/cloud.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { type PretendedWindows, pretendedWindows, type TestVornide, vornideOf } from '../../../test/support/vornide.ts'
import { getVaultKeyFromService } from '../../captures/library-key.ts'
import { findFilesOSRaw } from '../find-files.ts'
import { listDir } from '../folders/list-dir.ts'
import { accessSetCommand, getAccessConfig, setAccessConfig } from './access-switches.ts'
import { getHobnarlStatus } from './content-index.ts'
import { findInFiles, resetForTests as resetContentSearch } from './find-in-files.ts'
import { onVornideReady, resetForTests as resetPhases, type VornidePhase } from './phases.ts'
import { isVornideReady, resetForTests as resetPipe, vornideSend } from './request-pipe.ts'
import { resetForTests as resetStart, startVornide, type VornideStart } from './start-vornide.ts'
import { setSurroundings } from './surroundings.ts'
import { sendUsageCensus } from './usage-census.ts'

const folder = tempFolder('indexed')
mkdirSync(join(folder, 'docs'))
writeFileSync(join(folder, 'docs', 'Übersicht.txt'), 'one\ntwo needles\n')
writeFileSync(join(folder, 'report.pdf'), 'x'.repeat(5000))
const many = Array.from({ length: 100 }, (_, at) => `needle ${at}`)
writeFileSync(join(folder, 'many.txt'), many.join('\n'))

const program = join(tempFolder('engine'), 'VelloranFiles.exe')
writeFileSync(program, '')

let vornide: TestVornide
let windows: PretendedWindows
let log: string[]

beforeEach(() => {
  vi.stubEnv('VELLORAN_PACE', '0.05')
  vi.stubEnv('VELLORAN_VORNIDE_EXE', program)
  vi.stubEnv('LOCALAPPDATA', tempFolder('local'))
  log = []
  vi.spyOn(console, 'log').mockImplementation((...words) => void log.push(words.join(' ')))
  vornide = vornideOf(folder)
  windows = pretendedWindows(vornide, program)
  setSurroundings({ platform: 'win32', pipe: vornide.pipe, run: windows.run })
})
afterEach(async () => {
  for (const reset of [resetPipe, resetStart, resetContentSearch, resetPhases]) reset()
  await vornide.kill()
  setSurroundings({})
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
})

async function started(more: VornideStart = {}) {
  const phases: VornidePhase[] = []
  const isReady = await startVornide({ ...more, onPhase: phase => phases.push(phase) })
  return { isReady, phases: phases.join(' ') }
}

async function ready() {
  await vornide.start()
  expect((await started()).isReady).toBe(true)
}

describe('the start', () => {
  test('a service that answers is taken as it is, and those who wait for it hear of it', async () => {
    await vornide.start()
    const hook = vi.fn()
    onVornideReady(hook)
    const first = started()
    expect(startVornide()).toBe(startVornide())
    expect(await first).toEqual({ isReady: true, phases: 'probing pipe_connected authorizing ready' })
    expect(hook).toHaveBeenCalledTimes(1)
    expect(windows.elevated).toEqual([])
  })

  test('a service that stands still is started', async () => {
    expect(await started()).toEqual({
      isReady: true,
      phases: 'probing starting_service waiting_for_pipe pipe_connected authorizing ready',
    })
  })

  test('without a service one is installed, with its path in quotes', async () => {
    windows.registered = undefined
    expect(await started()).toEqual({
      isReady: true,
      phases: 'probing installing_service waiting_for_pipe pipe_connected authorizing ready',
    })
    expect(windows.registered).toBe(program)
  })

  test("another version's service is replaced", async () => {
    await vornide.start()
    windows.registered = 'C:\\Old\\VelloranFiles.exe'
    const { isReady, phases } = await started()
    expect(isReady).toBe(true)
    expect(phases).toMatch(/ready installing_service waiting_for_pipe pipe_connected authorizing ready$/)
    expect([windows.registered, isVornideReady()]).toEqual([program, true])
  })

  test("a service in the folder of somebody named Jürgen is ours, though Windows' tools write the name in old letters", async () => {
    const own = join(tempFolder('Jürgen'), 'VelloranFiles.exe')
    writeFileSync(own, '')
    vi.stubEnv('VELLORAN_VORNIDE_EXE', own)
    windows.registered = own.replace('ü', '\ufffd')
    await vornide.start()
    expect((await started()).isReady).toBe(true)
    expect(windows.elevated).toEqual([])
  })

  test('where it may not be replaced, it goes on', async () => {
    await vornide.start()
    windows.registered = 'C:\\Old\\VelloranFiles.exe'
    windows.allows = false
    expect((await started()).isReady).toBe(true)
  })

  test('whoever wants no service is asked as often as they say "try again"', async () => {
    windows.registered = undefined
    windows.allows = false
    const ask = vi.fn().mockResolvedValueOnce(0).mockResolvedValueOnce(1)
    expect(await started({ ask })).toEqual({ isReady: false, phases: 'probing installing_service dismissed' })
    expect(ask).toHaveBeenCalledTimes(2)
  })

  test('a service that never comes is a failure, and is found when it comes later', async () => {
    windows.run = async () => ({ status: 5, out: '', errors: '' })
    setSurroundings({ platform: 'win32', pipe: vornide.pipe, run: windows.run })
    const phases: VornidePhase[] = []
    expect(await startVornide({ onPhase: phase => phases.push(phase) })).toBe(false)
    expect(phases.at(-1)).toBe('failed')
    await vornide.start()
    await vi.waitFor(() => expect(phases.at(-1)).toBe('ready'), 5000)
  })

  test.each([
    ['denies us', { deny: true }],
    ['says something else than it should', { greeting: '{"hello":1}' }],
  ])('a service that %s is not connected with, and asked once', async (_, switches) => {
    await vornide.start()
    await vornide.force(switches)
    await expect(vornideSend({ cmd: 'access_get' })).rejects.toThrow('Vornide not ready (lazy reconnect failed)')
    expect(log.filter(line => line.includes('Connected to pipe'))).toHaveLength(1)
  })

  test.each([{ hangUp: true }, { greeting: '' }])(
    'one that stays silent at first is tried again: %o',
    async switches => {
      await vornide.start()
      await vornide.force(switches)
      const first = vornideSend({ cmd: 'access_get' }, 2000)
      await expect(first).rejects.toThrow('Vornide not ready')
      await vornide.force({})
      await vi.waitFor(async () => expect(await vornideSend({ cmd: 'access_get' })).toMatchObject({ mcp: true }), 5000)
    },
  )
})

describe('answers', () => {
  test('a request that must first connect waits no longer than any other', async () => {
    vi.stubEnv('VELLORAN_PACE', '1')
    await vornide.start()
    const greeting = JSON.stringify({ ready: true, slow: 'x'.repeat(400) })
    await vornide.force({ greeting, pieces: 1, silent: ['type_census'] })
    // However busy the machine is, what is due first comes first.
    const late = wait(1000, 'late')
    const asked = vornideSend({ cmd: 'type_census' }, 700).catch(() => 'given up')
    expect(await Promise.race([asked, late])).toBe('given up')
  })

  test('each request gets its own: after a late one, a line that is no JSON, and in pieces', async () => {
    // At the usual pace a busy machine has no other answer come too late.
    vi.stubEnv('VELLORAN_PACE', '1')
    await ready()
    await vornide.force({ late: { type_census: 300 } })
    await expect(vornideSend({ cmd: 'type_census' }, 100)).rejects.toThrow('Vornide response timeout')
    expect(await vornideSend({ cmd: 'content_state' })).toEqual({ state: 'installed' })

    const key = 'a1'.repeat(32)
    await vornide.force({ instead: { vault_key_get: `{"ok":true,"key":"${key}` } })
    const both = [vornideSend({ cmd: 'vault_key_get', createIfMissing: true }), vornideSend({ cmd: 'content_state' })]
    await expect(both[0]).rejects.toThrow('Invalid JSON from Vornide')
    expect(await both[1]).toEqual({ state: 'installed' })
    expect(log.join()).not.toContain(key.slice(0, 16))

    await vornide.force({ pieces: 1 })
    const [found] = await findFilesOSRaw({ query: 'über' }, 'win32')
    expect(found!.path).toBe(join(folder, 'docs/Übersicht.txt'))
  })

  test('a service that was killed is started again; who waited is told, who asks meanwhile is answered', async () => {
    await ready()
    await vornide.force({ silent: ['type_census'] })
    const waiting = vornideSend({ cmd: 'type_census' })
    await vornide.kill()
    expect(await waiting).toEqual({ error: 'Vornide pipe lost' })
    await vi.waitFor(
      async () => expect(await vornideSend({ cmd: 'content_state' })).toEqual({ state: 'installed' }),
      5000,
    )
    expect(vornide.isRunning).toBe(true)
    // Or it would go on in the next test.
    await vi.waitFor(() => expect(log.join()).toContain('RECOVERED'), 5000)
  })

  test('who asks while a lost connection is looked into has it connected anew, and once is enough', async () => {
    await ready()
    const slowly: typeof windows.run = async (command, limitMs) => {
      if (command.program.endsWith('tasklist.exe')) await new Promise(resolve => setTimeout(resolve, 300))
      return windows.run(command, limitMs)
    }
    setSurroundings({ platform: 'win32', pipe: vornide.pipe, run: slowly })
    log = []
    await vornide.force({ dropAt: 'type_census' })
    expect(await vornideSend({ cmd: 'type_census' })).toEqual({ error: 'Vornide pipe lost' })
    expect(await vornideSend({ cmd: 'content_state' })).toEqual({ state: 'installed' })
    await vi.waitFor(() => expect(log.join()).toContain('RECOVERED'), 5000)
    expect(log.filter(line => line.includes('Connected to pipe'))).toHaveLength(1)
  })

  test('a service that hangs loses its connection, and is connected with anew', async () => {
    await ready()
    await vornide.force({ silent: ['type_census'] })
    // Long before the connection is given up, also where this process stands still for a while.
    await expect(vornideSend({ cmd: 'type_census' }, 200)).rejects.toThrow('Vornide response timeout')
    await vi.waitFor(() => expect(log.join('\n')).toMatch(/ZOMBIE PIPE.*RECOVERED \(quick reconnect\)/s), 5000)
    expect(await vornideSend({ cmd: 'content_state' }, 100_000)).toEqual({ state: 'installed' })
  })
})

describe('what is asked', () => {
  test('folders come from the index, and from the disk when it refuses', async () => {
    await ready()
    const listed = await listDir(folder, 0, 2)
    expect(listed).toMatchObject({ totalChildren: 3, entries: [{ name: 'docs', isDir: true }, { name: 'many.txt' }] })
    await expect
      .poll(() => vornide.asked('listChildren'))
      .toEqual([{ cmd: 'listChildren', path: folder, sortBy: 'name', offset: 0, limit: 2 }])
    await vornide.force({ instead: { listChildren: '{"error":"busy"}' } })
    expect((await listDir(folder)).entries.map(entry => entry.size)).toEqual([-1, many.join('\n').length, 5000])
  })

  test('a search by name sends only what is set, in the form that the service takes', async () => {
    await ready()
    const wishes = { limit: 5, scope: 'a\\b', extensions: ['pdf'], modifiedAfter: '2020-01-01', maxSize: 9000 }
    expect(await findFilesOSRaw({ query: 'report', ...wishes }, 'win32')).toHaveLength(0)
    await expect
      .poll(() => vornide.asked('search'))
      .toEqual([
        {
          cmd: 'search',
          query: 'report',
          limit: 5,
          scope: ['a/b'],
          maxSize: 9000,
          modifiedAfter: 1_577_836_800,
          extensions: ['.pdf'],
        },
      ])
    expect((await findFilesOSRaw({ query: 'report' }, 'win32')).engineMs).toBeGreaterThan(0)
  })

  test('switches and the key of captures are kept by the service', async () => {
    await ready()
    expect(accessSetCommand({ mcp: false, cli: 'yes', other: true })).toEqual({ cmd: 'access_set', mcp: false })
    expect(await setAccessConfig({ mcp: false })).toEqual({ mcp: false, cli: true, pipe: true, census: true })
    expect(await getAccessConfig()).toMatchObject({ mcp: false })
    expect(await getVaultKeyFromService(false)).toEqual({ ok: false, notReady: true })
    const made = await getVaultKeyFromService(true)
    expect(made).toEqual({ ok: true, key: expect.stringMatching(/^[0-9a-f]{64}$/) })
    expect(await getVaultKeyFromService(true)).toEqual(made)
  })

  test('without a service nothing waits long, and off Windows nothing is tried', async () => {
    setSurroundings({ platform: 'linux' })
    expect(await getHobnarlStatus()).toEqual({ state: 'not_ready', fileCount: 0, ngramCount: 0 })
    for (const text of ['needle', 'one || two']) await expect(findInFiles(text)).rejects.toThrow('Vornide not ready')
    expect(await getAccessConfig()).toBeNull()
  })
})

test('the count of searches is dropped once the cloud has it, and comes again until then', async () => {
  const cloud = await startCloud()
  vi.stubEnv('VORNIDE_API_BASE', cloud.origin)
  await ready()
  await findFilesOSRaw({ query: 'report' }, 'win32')
  await cloud.rule({ path: '/api/usage', times: 1, json: { usageAccepted: false }, status: 200 })
  for (let i = 0; i < 3; i++) await sendUsageCensus()
  const sent = (await cloud.requests()).filter(request => request.path === '/api/usage')
  expect(sent.map(request => request.body)).toEqual([{ usage: '{"searches":1}' }, { usage: '{"searches":1}' }])
  await expect.poll(() => vornide.asked('telemetry_ack')).toHaveLength(1)
})

describe('searching in files', () => {
  test('rows come early, and the answer holds them all', async () => {
    await ready()
    const partial = vi.fn()
    const found = await findInFiles('needle', {}, partial)
    expect(found.results).toHaveLength(101)
    expect(partial.mock.calls[0]![0].results.length).toBeGreaterThan(0)
  })

  test('of several texts any will do, and a line that holds two comes once', async () => {
    await ready()
    const found = await findInFiles('two || NEEDLES || two', { limit: 5 })
    expect(found.results.map(row => row.line)).toEqual([2])
    await expect.poll(() => vornide.asked('find_in_files').map(({ query }) => query)).toEqual(['two', 'NEEDLES'])
  })

  test.each(['while that runs', 'before the connection is there'])(
    'rows of an older search never come under one begun %s',
    async when => {
      await ready()
      const early = '{"partial":true,"results":[]}\n{"skipped":true}'
      await vornide.force({ late: { find_in_files: 500 }, instead: { find_in_files: early } })
      const [older, newer] = [vi.fn(), vi.fn()]
      const first = findInFiles('needle', {}, older)
      if (when === 'while that runs') await expect.poll(() => vornide.asked('find_in_files')).toHaveLength(1)
      const second = findInFiles('one', {}, newer)
      expect((await first).superseded).toBe(true)
      expect(older).toHaveBeenCalledTimes(1)
      expect((await second).results).toHaveLength(1)
      expect(newer).not.toHaveBeenCalled()
    },
  )

  test('a text that could not be looked for costs only its own rows', async () => {
    await ready()
    await vornide.force({ instead: { find_in_files: '{"error":"the index is busy"}' } })
    expect((await findInFiles('two || one')).results).toHaveLength(1)
  })

  test('its own connection is left alone after three failures, and the other one does', async () => {
    await ready()
    const noAnswer = { instead: { find_in_files: 'no JSON' } }
    for (const fault of [{ dropAt: 'find_in_files' }, noAnswer, noAnswer]) {
      await vornide.force(fault)
      expect((await findInFiles('two', {}, vi.fn())).results).toHaveLength(1)
    }
    vornide.lines.length = 0
    expect((await findInFiles('two', {}, vi.fn())).results).toHaveLength(1)
    await expect.poll(() => vornide.lines).toEqual([{ connection: 1, line: '{"cmd":"find_in_files","query":"two"}' }])
  })
})
