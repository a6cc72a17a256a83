import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, existsSync, readFileSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeAll, expect, test, vi } from 'vitest'
import { compileModule, runModule, startModule } from '../../test/support/module-process.ts'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { LockNotHad, withFileLock, withHeldFileLock } from './file-lock.ts'

const GONE = 4_194_999

beforeAll(() => void vi.stubEnv('VELLORAN_PACE', '0.2'))
afterEach(() => void vi.useRealTimers())

test('processes that count in one file lose no count', async () => {
  const file = join(tempFolder(), 'count')
  writeFileSync(file, '0')
  const counter = compileModule(`
    import { readFileSync, writeFileSync } from 'node:fs'
    import { withFileLock } from './src/base/file-lock.ts'
    const file = process.argv[2]
    for (let i = 0; i < 200; i++) withFileLock(file, () => writeFileSync(file, String(Number(readFileSync(file)) + 1)))
  `)
  await Promise.all([1, 2, 3, 4].map(() => runModule(counter, [file])))
  expect(readFileSync(file, 'utf8')).toBe('800')
  expect(existsSync(`${file}.lock`)).toBe(false)
})

const holder = (pid: number, ageMs: number, on?: string) =>
  JSON.stringify({ pid, at: Date.now() - ageMs, token: 'another', on })

test.concurrent.each([
  ['of a process that is gone', () => holder(GONE, 0), 0, 'both'],
  ['of a process of another computer, whose ids say nothing here', () => holder(GONE, 0, 'another'), 0, 'none'],
  ['61 s old of another computer', () => holder(GONE, 61_000, 'another'), 0, 'both'],
  ['31 s old of a live process', () => holder(process.ppid, 31_000), 0, 'short'],
  ['61 s old of a live process', () => holder(process.ppid, 61_000), 0, 'both'],
  ['empty since 31 s', () => '', 31_000, 'short'],
  ['cut short since 61 s', () => '{"pid":12', 61_000, 'both'],
  ['of another computer at a time to come', () => holder(GONE, -3_600_000, 'another'), 0, 'both'],
  ['that was made just now and is still empty', () => '', 0, 'none'],
])('a lock %s is taken over by the forms it is stale for', async (_name, text, ageMs, takers) => {
  const file = join(tempFolder(), 'state')
  const lay = () => {
    writeFileSync(`${file}.lock`, text())
    const written = (Date.now() - ageMs) / 1000
    utimesSync(`${file}.lock`, written, written)
  }

  lay()
  const held = withHeldFileLock(file, async () => 'done', 0)
  if (takers === 'both') expect(await held).toBe('done')
  else await expect(held).rejects.toThrow(LockNotHad)

  if (takers === 'none') return
  lay()
  let ran = false
  withFileLock(file, () => (ran = true))
  expect(ran).toBe(true)
  expect(existsSync(`${file}.lock`)).toBe(false)
})

test('a link to nowhere in the place of a lock is taken over', async () => {
  const file = join(tempFolder(), 'state')
  symlinkSync('nowhere', `${file}.lock`)
  expect(await withHeldFileLock(file, async () => 'done', 0)).toBe('done')
})

test.concurrent.each(['linux', 'win32'])(
  'on %s nobody waits long for a lock in a folder that cannot be written to',
  async system => {
    const folder = tempFolder()
    writeFileSync(join(folder, 'left.lock'), holder(process.pid, 0))
    chmodSync(folder, 0o555)
    const program = compileModule(`
    import { withFileLock, withHeldFileLock } from './src/base/file-lock.ts'
    if (process.getuid() === 0) process.setuid(65_534)
    const [, , system, ...files] = process.argv
    Object.defineProperty(process, 'platform', { value: system })
    for (const file of files) {
      try { withFileLock(file, () => {}) } catch (error) { console.log(error.message) }
      await withHeldFileLock(file, async () => {}, 60_000).catch(error => console.log(error.message))
    }
  `)
    const refused = `the folder ${folder} cannot be written to (EACCES)\n`
    const files = [join(folder, 'state'), join(folder, 'left')]
    expect(await runModule(program, [system, ...files])).toBe(refused.repeat(4))
  },
)

test.concurrent('a holder at work keeps its lock when the clock was set ahead meanwhile', async () => {
  const file = join(tempFolder(), 'state')
  const program = compileModule(`
    import { withHeldFileLock } from './src/base/file-lock.ts'
    const now = Date.now
    Date.now = () => now() - 7_200_000
    const step = () => (console.log('held'), new Promise(done => setTimeout(done, 60_000)))
    await withHeldFileLock(process.argv[2], step, 0)
  `)
  const holder = startModule(program, [file])
  await once(holder.stdout!, 'data')
  await expect(withHeldFileLock(file, async () => {}, 0)).rejects.toThrow(LockNotHad)
  holder.kill('SIGKILL')
})

test('a long step keeps its lock fresh and gives it back, also when it fails', async () => {
  const file = join(tempFolder(), 'state')
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] })
  const at = () => JSON.parse(readFileSync(`${file}.lock`, 'utf8')).at
  const step = withHeldFileLock(
    file,
    async () => {
      const before = at()
      vi.advanceTimersByTime(5000)
      expect(at()).toBe(before + 4000)
      throw new Error('the step failed')
    },
    0,
  )
  await expect(step).rejects.toThrow('the step failed')
  expect(existsSync(`${file}.lock`)).toBe(false)
})

/** Refuses this process another byte on any disk, as a full one does. */
const letWrite = (most: '0' | 'unlimited') => execFileSync('prlimit', ['--pid', `${process.pid}`, `--fsize=${most}:`])

test.skipIf(process.platform !== 'linux')('a long step keeps its lock on a full disk, and gives it back', async () => {
  const file = join(tempFolder(), 'state')
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] })
  const step = async () => {
    letWrite('0')
    vi.advanceTimersByTime(5000)
    letWrite('unlimited')
    expect(JSON.parse(readFileSync(`${file}.lock`, 'utf8'))).toMatchObject({ pid: process.pid })
  }
  await withHeldFileLock(file, step, 0)
  expect(existsSync(`${file}.lock`)).toBe(false)
})

test('a lock that somebody else has taken over stays theirs', async () => {
  const file = join(tempFolder(), 'state')
  const takeOver = () => writeFileSync(`${file}.lock`, holder(process.ppid, 0))
  withFileLock(file, takeOver)
  expect(readFileSync(`${file}.lock`, 'utf8')).toContain('another')
  rmSync(`${file}.lock`)
  await withHeldFileLock(file, async () => takeOver(), 0)
  expect(readFileSync(`${file}.lock`, 'utf8')).toContain('another')
})

test('without its folder a long step runs unlocked and a short one is refused at once', async () => {
  const file = join(tempFolder(), 'missing', 'state')
  expect(await withHeldFileLock(file, async () => 7, 0)).toBe(7)
  expect(() => withFileLock(file, () => {})).toThrow('missing does not exist')
})
