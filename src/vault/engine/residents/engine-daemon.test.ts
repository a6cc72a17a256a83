import { execFile } from 'node:child_process'
import { mkdirSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { build } from 'esbuild'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { BUNDLED, programFolder } from '../../../../test/support/module-process.ts'
import { HOUSE, newPerson } from '../../../../test/support/person.ts'
import { scriptedKelm } from '../../../../test/support/scripted-kelm.ts'
import { tempFolder } from '../../../../test/support/temp-folder.ts'
import { resetForTests, watchAsDaemon } from './engine-daemon.ts'
import { resetForTests as dropPool, poolCall } from './resident-pool.ts'

const run = promisify(execFile)

/** The daemon and a program that makes one engine run, built side by side as the tool is. */
async function builtTool(): Promise<string> {
  const folder = programFolder()
  const kelm = JSON.stringify(join(HOUSE, 'src/vault/engine/kelm.ts'))
  const start = JSON.stringify(join(HOUSE, 'src/vault/start.ts'))
  writeFileSync(
    join(folder, 'tool.ts'),
    `import { kelm } from ${kelm}
    import { startVault } from ${start}
    startVault()
    const { out } = await kelm(process.argv[2]!, ['--json', 'status'], { offline: true })
    console.log(out.trim())`,
  )
  writeFileSync(join(folder, 'package.json'), '{"type":"module"}')
  const daemon = join(HOUSE, 'tool/quick-programs/engine-daemon.ts')
  await build({ entryPoints: [join(folder, 'tool.ts')], outdir: folder, ...BUNDLED, logLevel: 'error' })
  const older = {
    format: 'cjs',
    banner: {},
    define: { ...BUNDLED.define, 'import.meta.dirname': '__dirname' },
  } as const
  await build({ entryPoints: [daemon], outfile: join(folder, 'engine-daemon.cjs'), ...BUNDLED, ...older })
  return join(folder, 'tool.js')
}

test('the tool starts a daemon that keeps the engine for the runs that follow', async () => {
  const root = tempFolder('copy')
  mkdirSync(join(root, '.quarn'))
  const kelm = scriptedKelm(`out(process.ppid + (process.argv.includes('--stdio') ? ' stays' : ' is a child'))`)
  const env = { ...process.env, ...newPerson('Ann').env, VELLORAN_KELM_DIR: kelm }
  const tool = await builtTool()
  // The first run is made without a daemon that takes long to start.
  const first = await vi.waitFor(async () => {
    const ran = await run(process.execPath, [tool, root], { env })
    expect(ran.stdout).toMatch(/^\d+ stays\n$/)
    return ran
  }, 120_000)
  const daemon = Number.parseInt(first.stdout, 10)
  try {
    expect((await run(process.execPath, [tool, root], { env })).stdout).toBe(first.stdout)
  } finally {
    process.kill(daemon)
  }
  const alone = await run(process.execPath, [tool, root], { env: { ...env, VELLORAN_KELM_DAEMON: '0' } })
  expect(alone.stdout).toMatch(/ is a child\n$/)
})

let kelm: string
const exit = vi.spyOn(process, 'exit')

beforeEach(() => {
  kelm = scriptedKelm('')
  vi.stubEnv('VELLORAN_KELM_DIR', kelm)
  exit.mockReset().mockImplementation(() => undefined as never)
  vi.useFakeTimers()
})

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
  resetForTests()
  dropPool()
})

test.each([
  ['another process serves the pipe', false, () => {}, 499, 500],
  ['it had no work for 5 minutes', true, () => {}, 299_000, 315_500],
  ['the engine program was replaced', true, () => utimesSync(join(kelm, 'kelm'), 1, 1), 14_999, 15_500],
])('the daemon leaves when %s', async (_, serves, happens, notBefore, by) => {
  await watchAsDaemon(Promise.resolve(serves))
  happens()
  vi.advanceTimersByTime(notBefore)
  expect(exit).not.toHaveBeenCalled()
  vi.advanceTimersByTime(by - notBefore)
  expect(exit).toHaveBeenCalledWith(0)
})

test('a daemon whose engine was replaced lets its work end first', async () => {
  await watchAsDaemon(Promise.resolve(true))
  void poolCall(tempFolder('copy'), ['--json', 'history'], 60_000)
  utimesSync(join(kelm, 'kelm'), 1, 1)
  await vi.advanceTimersByTimeAsync(31_000)
  expect(exit).not.toHaveBeenCalled()
  dropPool()
  vi.advanceTimersByTime(15_500)
  expect(exit).toHaveBeenCalledWith(0)
})
