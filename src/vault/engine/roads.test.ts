import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { createServer, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join, relative } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { compileModule, runModule } from '../../../test/support/module-process.ts'
import { become, newPerson } from '../../../test/support/person.ts'
import { scriptedKelm } from '../../../test/support/scripted-kelm.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { resetForTests as readSwitches } from './environment-switches.ts'
import { setRunToken } from './invocation.ts'
import { kelm, kelmStream } from './kelm.ts'
import { resetForTests as forgetPipe, hasPipePlace, ownPipe, socketPath } from './residents/pipe-address.ts'
import { resetForTests as forgetAsleep } from './residents/pipe-client.ts'
import { resetForTests as closePipe, startResidentPipe } from './residents/pipe-server.ts'
import { resetForTests as dropPool, residentsNow, stopPool } from './residents/resident-pool.ts'
import { LONG_WORK_MS } from './time-limits.ts'

type Road = 'child' | 'resident' | 'pipe'

const TOKEN = 'a-token.that-is.long'
const ANSWERS = `
  const words = argv.slice(argv.findIndex(arg => ['status', 'push', 'diff', 'die', 'slow', 'held'].includes(arg)))
  if (words[0] === 'die') process.exit(3)
  if (words[0] === 'slow') await sleep(Number(words[1]))
  const fs = require('fs')
  if (words[0] === 'held' && fs.existsSync(words[1])) fs.appendFileSync(words[1], '.')
  while (words[0] === 'held' && fs.existsSync(words[1])) await sleep(20)
  const token = argv.includes('--access-token') ? argv[argv.indexOf('--access-token') + 1] : env.VELLORAN_VAULT_JWT
  for (const word of words) out(JSON.stringify({ tagName: 'word', data: { word, token } }))
  out('{"tagName":"ünï","data":{}}')
  if (words.includes('fails')) { err('[Error] it failed'); err('for a reason'); return 1 }
`

function take(road: Road): void {
  process.env.VELLORAN_KELM_RESIDENT = road === 'resident' ? '1' : '0'
  process.env.VELLORAN_KELM_PIPE = road === 'pipe' ? '1' : '0'
  readSwitches()
}

/** Serves the pipe from this very process: the engines are the same, only the way to them differs. */
async function servePipe(): Promise<void> {
  process.env.VELLORAN_KELM_RESIDENT = process.env.VELLORAN_KELM_PIPE = '1'
  readSwitches()
  expect(await startResidentPipe()).toBe(true)
}

function newCopy(): string {
  const root = tempFolder('copy')
  mkdirSync(join(root, '.quarn'))
  return root
}

/** For online runs: one that takes seconds to start is passed over. */
function onEngineThatStays(check: () => Promise<void>): Promise<void> {
  const anew = () => {
    dropPool()
    return check()
  }
  return vi.waitFor(anew, 120_000)
}

const isWorking = () => vi.waitFor(() => expect(residentsNow().working).toBe(true), 120_000)

beforeEach(() => {
  become(newPerson('Ann'))
  process.env.VELLORAN_KELM_DAEMON = '0'
  process.env.VELLORAN_AUTH_ORIGIN = 'http://127.0.0.1:9'
  process.env.VELLORAN_KELM_PIPE_NAME = `test-${process.pid}-${Math.random().toString(36).slice(2)}`
  process.env.VELLORAN_KELM_DIR = scriptedKelm(ANSWERS)
  forgetPipe()
  forgetAsleep()
})

afterEach(() => {
  closePipe()
  dropPool()
})

describe('the same run answers the same on every road', () => {
  test.each([
    ['offline', ['--json', 'status', 'one'], true],
    ['offline, failing', ['--json', 'status', 'fails'], true],
    ['online', ['push', 'one', '--json'], false],
    ['online, failing', ['--json', 'push', 'fails'], false],
    ['online, plain', ['push', 'fails'], false],
  ])('%s', async (_, args, offline) => {
    const root = newCopy()
    setRunToken(root, TOKEN)
    await servePipe()
    for (const make of [kelm, kelmStream]) {
      const answers = []
      for (const road of ['child', 'resident', 'resident', 'pipe'] as const) {
        take(road)
        const before = residentsNow().pids.length
        answers.push(await make(root, args, { offline }))
        if (road === 'child') expect(residentsNow().pids.length).toBe(before)
      }
      expect(answers[0]!.out).toContain('"word":"')
      expect(new Set(answers.map(answer => JSON.stringify(answer))).size).toBe(1)
    }
    expect(residentsNow().pids).toHaveLength(1)
  })
})

test('a save is made on an engine that stays, where one is to be had', async () => {
  const root = newCopy()
  await servePipe()
  const answers = []
  for (const [road, engines] of [
    ['child', 0],
    ['resident', 1],
    ['pipe', 1],
  ] as const) {
    take(road)
    answers.push(await kelm(root, ['stage', 'status', 'fails'], { offline: true, timeoutMs: LONG_WORK_MS }))
    expect(residentsNow().pids).toHaveLength(engines)
  }
  expect(answers[0]!.out).toContain('"word":"fails"')
  expect(new Set(answers.map(answer => JSON.stringify(answer))).size).toBe(1)
})

describe('a run that cannot go on', () => {
  test('is made as a child when the engine that stayed is lost, unless it went online', async () => {
    const root = newCopy()
    setRunToken(root, TOKEN)
    process.env.VELLORAN_KELM_DIR = scriptedKelm(`
      if (process.argv.includes('--stdio')) process.exit(3)
      out('from a child')`)
    take('resident')
    expect(await kelm(root, ['--json', 'status'], { offline: true })).toEqual({ ok: true, out: 'from a child\n' })
    const lost = { ok: false, out: 'kelm stopped before it answered\n' }
    await onEngineThatStays(async () => expect(await kelm(root, ['push'])).toEqual(lost))
  })

  test('says so when the system ended the engine', async () => {
    process.env.VELLORAN_KELM_DIR = scriptedKelm(`process.kill(process.pid, 'SIGKILL'); await sleep(5000)`)
    take('child')
    for (const run of [kelm, kelmStream])
      expect((await run(newCopy(), ['sync'], { offline: true })).out.trim()).toBe('kelm stopped before it answered')
  })

  test.each(['child', 'resident', 'pipe'] as const)('is stopped after its time: %s', async road => {
    const root = newCopy()
    setRunToken(root, TOKEN)
    await servePipe()
    take(road)
    const { ok, out } = await kelm(root, ['slow', '30000'], { timeoutMs: 1200 })
    expect(ok).toBe(false)
    expect(out).toBe(road === 'child' ? '' : 'kelm stopped before it answered (over 1 s)\n')
  })

  test.each([
    ['child', { idleMs: 300 }, 'stopped: nothing moved for 0 minutes'],
    ['child', { ceilingMs: 300 }, 'stopped after 0 minutes'],
    ['resident', { idleMs: 300 }, 'stopped: nothing moved for 0 minutes'],
    ['resident', { ceilingMs: 1 }, 'stopped after 0 minutes'],
    ['pipe', { ceilingMs: 300 }, 'stopped after 0 minutes'],
  ] as const)('is stopped by its own watch: %s, %j', async (road, limits, reason) => {
    const root = newCopy()
    setRunToken(root, TOKEN)
    await servePipe()
    take(road)
    expect(await kelmStream(root, ['slow', '30000'], limits)).toEqual({ ok: false, out: reason })
  })

  test.each(['child', 'resident'] as const)('ends with the download limit: %s', async road => {
    const root = newCopy()
    setRunToken(root, TOKEN)
    take(road)
    const limit = new AbortController()
    const run = kelmStream(root, ['slow', '30000'], { signal: limit.signal })
    if (road === 'resident') await isWorking()
    limit.abort()
    expect(await run).toEqual({ ok: false, out: 'stopped: over the download limit' })
    expect((await kelmStream(root, ['push'], { signal: limit.signal })).ok).toBe(false)
  })

  test.each([
    ['a read tells its rows once', ['--json', 'history', '200'], false, ['{"row":1}']],
    ['what changes the copy is finished', ['--json', 'branch', 'switch', 'x'], true, ['{"row":1}', 'from a child']],
  ])('is lost after its first line: %s', async (_, args, ok, told) => {
    process.env.VELLORAN_KELM_DIR = scriptedKelm(`
      if (!process.argv.includes('--stdio')) return void out('from a child')
      out('{"row":1}')
      process.exit(3)`)
    await servePipe()
    for (const road of ['resident', 'pipe'] as const) {
      take(road)
      const lines: string[] = []
      const onLine = (line: string) => void lines.push(line)
      const run = await kelmStream(newCopy(), args, { offline: true, viaResident: true, onLine })
      expect([run.ok, lines]).toEqual([ok, told])
    }
  })

  test('is stopped by its own watch also beside a long call', async () => {
    const root = newCopy()
    process.env.VELLORAN_KELM_DIR = scriptedKelm('await sleep(30_000)')
    take('resident')
    void kelm(root, ['--json', 'history'], { offline: true })
    await isWorking()
    const run = await kelmStream(root, ['--json', 'diff'], { offline: true, viaResident: true, idleMs: 200 })
    expect(run).toEqual({ ok: false, out: 'stopped: nothing moved for 0 minutes' })
  })

  test('is not begun once the vault has stopped', async () => {
    const root = newCopy()
    take('resident')
    const running = kelm(root, ['--json', 'slow', '30000'], { offline: true })
    await isWorking()
    stopPool()
    expect(await running).toEqual({ ok: false, out: 'kelm stopped: the process is ending\n' })
    expect(await kelm(root, ['status'], { offline: true })).toEqual({
      ok: false,
      out: 'kelm not started: the process is ending\n',
    })
  })
})

describe('engines that stay', () => {
  test('are three at most; a read passes a long call in its folder, others wait', async () => {
    const root = newCopy()
    take('resident')
    const holding = join(root, 'holding')
    const three = () => [1, 2, 3].map(() => kelm(root, ['--json', 'held', holding], { offline: true }))
    await Promise.all(three())
    writeFileSync(holding, '')
    const long = three()
    await vi.waitFor(() => expect(readFileSync(holding, 'utf8')).toBe('...'), 120_000)
    const order: string[] = []
    const fourth = kelm(root, ['--json', 'die-not'], { offline: true }).then(() => order.push('queued'))
    const read = kelm(root, ['--json', 'diff'], { offline: true }).then(run => {
      order.push('read')
      return run
    })
    expect((await read).out).toContain('"word":"diff"')
    rmSync(holding)
    await Promise.all([...long, fourth])
    expect(order).toEqual(['read', 'queued'])
    expect(residentsNow().pids).toHaveLength(3)
  })

  test('take no online run unless they open new connections for it', async () => {
    const root = newCopy()
    setRunToken(root, TOKEN)
    process.env.VELLORAN_KELM_DIR = scriptedKelm(`out(process.argv.includes('--stdio') ? 'stayed' : 'a child')`, {
      freshConnections: false,
      cwd: true,
      jobs: true,
    })
    take('resident')
    expect((await kelm(root, ['push'])).out).toBe('a child\n')
  })

  test('take online runs also when they say something else before they are ready', async () => {
    const root = newCopy()
    setRunToken(root, TOKEN)
    const kelmFolder = scriptedKelm(`out(process.argv.includes('--stdio') ? 'stayed' : 'a child')`)
    const program = readFileSync(join(kelmFolder, 'kelm'), 'utf8')
    writeFileSync(
      join(kelmFolder, 'kelm'),
      program.replace('} else {', `} else {\n  console.log('[Warning] an old index')`),
    )
    process.env.VELLORAN_KELM_DIR = kelmFolder
    take('resident')
    await onEngineThatStays(async () => expect((await kelm(root, ['push'])).out).toBe('stayed\n'))
  })

  test('keep a process alive while they work, and no longer', async () => {
    const program = compileModule(`
      import { kelm } from './src/vault/engine/kelm.ts'
      import { startResidentPipe } from './src/vault/engine/residents/pipe-server.ts'
      import { setRunToken } from './src/vault/engine/invocation.ts'
      const root = process.argv[2]
      setRunToken(root, '${TOKEN}')
      await startResidentPipe()
      console.log((await kelm(root, ['push'])).out.trim())`)
    const env = { VELLORAN_KELM_RESIDENT: '1', VELLORAN_KELM_PIPE: '1' }
    expect(await runModule(program, [newCopy()], env)).toContain('{"tagName":"word","data":{"word":"push","token":')
  })

  test('know the locked links of the copies that they serve', async () => {
    const roots = ['', 'ab'.repeat(16), 'cd'.repeat(16), 'ef'.repeat(16), ''].map(project => {
      const root = newCopy()
      const links = project ? [{ path: 'lib', project }, { path: 'x' }] : []
      writeFileSync(join(root, '.quarn', 'velloran-locked'), JSON.stringify(links))
      return { root, project }
    })
    const locked = `(env.VELLORAN_LOCKED_LINKS ?? '')`
    process.env.VELLORAN_KELM_DIR = scriptedKelm(`out(process.argv.includes('--stdio') + ' ' + ${locked})`)
    take('resident')
    for (const { root, project } of roots)
      expect((await kelm(root, ['--json', 'status'], { offline: true })).out).toBe(`true ${project}\n`)
    expect(residentsNow().pids).toHaveLength(3)
  })
})

describe('the pipe', () => {
  test('names a folder so that a process that stands elsewhere finds it', async () => {
    const root = newCopy()
    process.env.VELLORAN_KELM_DIR = scriptedKelm(`out(argv[argv.indexOf('--repository') + 1])`)
    await servePipe()
    take('pipe')
    const run = await kelm(relative(process.cwd(), root), ['--json', 'status'], { offline: true })
    expect(run.out).toBe(`${root}\n`)
  })

  test('is for this user alone', async () => {
    await servePipe()
    expect(statSync(socketPath()).mode & 0o077).toBe(0)
  })

  test('is served where its path is short enough for a socket, or not at all', async () => {
    const long = join(tempFolder(), 'x'.repeat(90))
    mkdirSync(long, { mode: 0o700 })
    vi.stubEnv('XDG_RUNTIME_DIR', long)
    await servePipe()
    expect(ownPipe()).toBe(socketPath())
    closePipe()
    vi.stubEnv('TMPDIR', long)
    expect(await startResidentPipe()).toBe(false)
    expect(readdirSync(long)).toEqual([])
    vi.unstubAllEnvs()
  })

  test("has no place where another person's file lies, which no daemon is started for", () => {
    vi.stubEnv('XDG_RUNTIME_DIR', '')
    writeFileSync(socketPath(), '')
    expect(hasPipePlace()).toBe(true)
    const user = vi.spyOn(process, 'getuid').mockReturnValue(statSync(socketPath()).uid + 1)
    expect(hasPipePlace()).toBe(false)
    user.mockRestore()
    rmSync(socketPath())
    vi.unstubAllEnvs()
  })

  test('is taken over from a process that is gone', async () => {
    writeFileSync(socketPath(), '')
    await servePipe()
    expect(ownPipe()).toBe(socketPath())
    closePipe()
  })

  test('is left alone when its process listens and answers nothing', async () => {
    const open = new Set<Socket>()
    const silent = createServer(socket => void open.add(socket)).listen(socketPath())
    take('pipe')
    for (let run = 0; run < 2; run++)
      expect(await kelm(newCopy(), ['--json', 'status', 'one'], { offline: true })).toMatchObject({ ok: true })
    // The first run, and its question whether anybody is awake.
    expect(open.size).toBe(2)
    silent.close()
    for (const socket of open) socket.destroy()
  }, 30_000)

  test("on Windows proves to be this user's before it is told a token", async () => {
    process.env.VELLORAN_KELM_DIR = scriptedKelm(ANSWERS)
    // There, a name in place of a path leads to a pipe; here it becomes a socket in the folder.
    const program = compileModule(`
      import { createServer } from 'node:net'
      Object.defineProperty(process, 'platform', { value: 'win32' })
      process.chdir(process.env.LOCALAPPDATA)
      const { ownPipe } = await import('./src/vault/engine/residents/pipe-address.ts')
      const { pipeCall } = await import('./src/vault/engine/residents/pipe-client.ts')
      const { closePipeServer, startResidentPipe } = await import('./src/vault/engine/residents/pipe-server.ts')
      const run = () => pipeCall(process.argv[2], ['status', 'push'], 20_000, { token: '${TOKEN}', once: true })
      const served = await startResidentPipe()
      const answer = await run()
      closePipeServer()
      let heard = ''
      const answers = socket => socket.on('data', piece => { heard += piece; socket.write('0'.repeat(64) + '\\n') })
      await new Promise(done => createServer(answers).listen(ownPipe(), done))
      console.log(JSON.stringify([served, answer?.out.includes('${TOKEN}'), await run(), /^{"prove":"\\w+"}\\n$/.test(heard)]))
      process.exit()`)
    const env = { ...process.env, LOCALAPPDATA: tempFolder(), VELLORAN_KELM_RESIDENT: '1', VELLORAN_KELM_PIPE: '1' }
    expect(execFileSync(process.execPath, [program, newCopy()], { env, encoding: 'utf8' })).toBe(
      '[true,true,null,true]\n',
    )
  })

  test('is left to the process that serves it', async () => {
    await servePipe()
    const program = compileModule(`
      import { startResidentPipe } from './src/vault/engine/residents/pipe-server.ts'
      console.log(await startResidentPipe())`)
    expect(await runModule(program)).toBe('false\n')
  })
})

test('arguments that no process takes are a failure, not an exception', async () => {
  take('child')
  const args = ['stage', 'x'.repeat(4 * 1024 * 1024)]
  for (const make of [kelm, kelmStream]) {
    expect(await make(newCopy(), args, { offline: true })).toEqual({ ok: false, out: 'spawn E2BIG' })
  }
})

test('a process that can open no more files is told so, and lives on', async () => {
  const program = compileModule(`
    import { openSync } from 'node:fs'
    import { kelm } from './src/vault/engine/kelm.ts'
    import { kelmStream } from './src/vault/engine/kelm.ts'
    const args = ['--json', 'history']
    await kelmStream(process.argv[2], args, { offline: true })
    try { for (;;) openSync('/dev/null', 'r') } catch {}
    for (const make of [kelm, kelmStream]) console.log((await make(process.argv[2], args, { offline: true })).ok)`)
  const limited = ['-c', 'ulimit -n 100; exec "$@"', 'sh', process.execPath, program, newCopy()]
  const env = { ...process.env, VELLORAN_KELM_RESIDENT: '1', VELLORAN_KELM_PIPE: '0' }
  expect(execFileSync('sh', limited, { env, encoding: 'utf8' })).toBe('false\nfalse\n')
})

test('a run that was stopped after its time has failed, also when the engine ends as if all were well', async () => {
  process.env.VELLORAN_KELM_DIR = scriptedKelm(`process.on('SIGTERM', () => process.exit(0)); await sleep(30_000)`)
  take('child')
  expect(await kelm(newCopy(), ['history'], { offline: true, timeoutMs: 1000 })).toEqual({ ok: false, out: '' })
})

test('more than 8 MiB of output ends a one-shot run', async () => {
  process.env.VELLORAN_KELM_DIR = scriptedKelm(`for (let n = 0; n < 9; n++) out('x'.repeat(1024 * 1024))`)
  take('child')
  expect((await kelm(newCopy(), ['status'], { offline: true })).ok).toBe(false)
})

test('the news that a run follows reaches the engine in a file that is gone afterwards', async () => {
  const root = newCopy()
  setRunToken(root, TOKEN)
  process.env.VELLORAN_KELM_DIR = scriptedKelm(`out(require('fs').readFileSync(env.KELM_RING_FILE, 'utf8'))`)
  take('child')
  const ring = { repository: 'ab'.repeat(16), save: 3 }
  expect((await kelmStream(root, ['push'], { ring })).out).toBe(JSON.stringify(ring))
  expect(readdirSync(tmpdir()).filter(name => name.startsWith(`kelm-ring-${process.pid}-`))).toEqual([])
})

test('the never-share essentials are in force before a run that heeds them, or it is not made', async () => {
  const root = newCopy()
  take('child')
  await kelm(root, ['status'], { offline: true })
  expect(readFileSync(join(root, '.quarn', 'ignore'), 'utf8')).toContain('.env')
  const broken = newCopy()
  mkdirSync(join(broken, '.quarn', 'ignore'))
  const { ok, out } = await kelmStream(broken, ['status'], { offline: true })
  expect([ok, out]).toEqual([false, expect.stringContaining('the never-share essentials could not be written to')])
  expect(existsSync(join(broken, '.quarn', 'ignore'))).toBe(true)
})
