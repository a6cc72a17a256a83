// What only shows between processes: one start at a time, the way to the end, and a browser that dies.
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { pageScripts } from '../../tasks/page-scripts.mjs'
import { compileModule } from '../../test/support/module-process.ts'
import { personAtWindow } from '../../test/support/person-at-window.ts'
import { smallDisk } from '../../test/support/small-disk.ts'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { withHeldFileLock } from '../base/file-lock.ts'
import { ownPidAlive, thisComputer } from '../base/process-alive.ts'
import { claimFolder } from './chromium/single-instance.ts'

/**
 * The child program that each start runs. It talks in lines on stdout and takes words on stdin, so
 * a test sees events in the order they happened. `may` stays false until `quit` sets it, so a
 * plain `desktop.quit()` is stopped by `mayClose`. A later start's words begin with the folder and
 * the scripts, which `slice(2)` drops.
 */
const PROGRAM = `import { openDesktop } from './src/desktop/open.ts'
const say = words => process.stdout.write(words + '\\n')
const [folder, pageScripts] = process.argv.slice(2)
const about = { name: 'Application', version: '1', applicationFolder: folder, resourcesFolder: folder }
const desktop = openDesktop({ ...about, folder, pageScripts, unseen: true })
let may = false
const quit = () => { may = true; desktop.quit() }
if (!desktop.lock(words => words.includes('quit') ? quit() : say('again ' + words.slice(2)))) desktop.exit(0)
desktop.channels.guard(() => undefined)
process.on('exit', () => say('process ends'))
desktop.on('before quit', () => say('before quit'))
desktop.on('will quit', () => say('will quit'))
desktop.on('process lost', ({ type }) => say('lost ' + type))
desktop.serveApp(() => new Response('<title>Application</title>here', { headers: { 'content-type': 'text/html' } }))
const window = desktop.openWindow({
  bounds: { width: 800, height: 600 }, look: 'main', shown: true,
  rules: { loaded: () => say('loaded') },
  changed: what => /shown|closed/.test(what) && say(what),
  mayClose: () => (say('may it close'), may),
})
await window.page.load('app://local/')
process.stdin.on('data', data => {
  for (const word of String(data).trim().split('\\n')) {
    if (word === 'quit') quit()
    if (word === 'stay') desktop.quit()
    if (word === 'show') window.act('show')
    if (word === 'relaunch') { desktop.relaunch(); desktop.exit(0) }
  }
})
`
/**
 * `said` grows as lines arrive. Tests empty it with `length = 0` and never replace it, since the
 * listener in `start` keeps pushing to the same array.
 */
type Run = { process: ChildProcess; said: string[]; tell(word: string): void }

let program: string
let scripts: string
/**
 * Tests of the whole program share this folder and with it the claim on it, so each has to end its
 * process before the next one starts; otherwise that start would count as a second one.
 */
let folder: string
/**
 * Every child is kept here, so that one left over by a failed test is killed too.
 */
const running: ChildProcess[] = []
beforeAll(async () => {
  scripts = tempFolder('scripts')
  for (const { path, contents } of await pageScripts(scripts, {})) writeFileSync(path, contents)
  program = compileModule(PROGRAM)
  folder = tempFolder('desktop')
})
afterAll(() => {
  for (const child of running) child.kill('SIGKILL')
  // One that started again by itself is nobody's child.
  const holder = join(folder, 'running.json')
  // A relaunched process is found by the pid in the claim file, and is killed only if that pid is
  // still alive.
  const pid = existsSync(holder) && JSON.parse(readFileSync(holder, 'utf8')).pid
  if (pid && ownPidAlive(pid)) process.kill(pid, 'SIGKILL')
})

function start(...words: string[]): Run {
  const child = spawn(process.execPath, [program, folder, scripts, ...words], { stdio: ['pipe', 'pipe', 'inherit'] })
  running.push(child)
  const said: string[] = []
  // One chunk may carry several lines: "before quit\nmay it close\n" becomes two entries.
  child.stdout!.on('data', data => said.push(...String(data).trim().split('\n')))
  return { process: child, said, tell: word => child.stdin!.write(`${word}\n`) }
}

test('a second start hands its words to the first, which ends in its order', async () => {
  const first = start()
  await expect.poll(() => first.said).toContain('loaded')
  const second = start('velloran://open/project', '--flag')
  expect(await once(second.process, 'exit')).toEqual([0, null])
  // The exit listener is registered after the lock, so a start that is turned away does not even
  // say 'process ends'.
  expect(second.said).toEqual([])
  await expect.poll(() => first.said).toContain('again velloran://open/project,--flag')

  first.said.length = 0
  // 'stay' quits without setting `may`: the window is asked, says no, and the process lives on for
  // the next step.
  first.tell('stay')
  await expect.poll(() => first.said).toEqual(['before quit', 'may it close'])
  first.said.length = 0
  first.tell('quit')
  expect(await once(first.process, 'exit')).toEqual([0, null])
  // The refused attempt leaves nothing behind: the second one asks from the start again and this
  // time runs through to the end.
  expect(first.said).toEqual(['before quit', 'may it close', 'closed', 'will quit', 'process ends'])
})

test('of two that start at one moment, one leaves', async () => {
  // While the test holds the lock of the claim file, neither start can finish its claim. Both are
  // let go together and have to settle between them who stays.
  const both = await withHeldFileLock(
    join(folder, 'running.json'),
    async () => {
      const both = [start(), start()]
      // Until each has found that nobody runs.
      await wait(1500)
      return both
    },
    5000,
  )
  // `exitCode` is null while a process runs. The sort compares as text, "0" before "null", so it
  // does not matter which of the two left.
  await expect.poll(() => both.map(run => run.process.exitCode).sort()).toEqual([0, null])
  const first = both.find(run => run.process.exitCode === null)!
  await expect.poll(() => first.said).toContain('loaded')
  first.tell('quit')
  await once(first.process, 'exit')
})

// The second holder's pid belongs to a living process here, the parent of this one, so only `on`
// can show that the claim is not from this computer.
test.each([
  ['that was killed', { pid: 4_194_999, on: thisComputer() }],
  ['of another computer', { pid: process.ppid, on: 'another' }],
])('one %s holds no start up', (_, holder) => {
  const folder = tempFolder('held')
  writeFileSync(join(folder, 'running.json'), JSON.stringify({ ...holder, at: Date.now() }))
  const begun = performance.now()
  // The bound of 15 seconds lies below the 20,000 given here, so a claim that waits that long for
  // the holder fails the test.
  claimFolder(folder, [], () => {}, 20_000).release()
  expect(performance.now() - begun).toBeLessThan(15_000)
})

/**
 * Where no small disk can be made this is empty, and the test is skipped.
 */
const disk = smallDisk('1m')
test.skipIf(!disk)('a full disk keeps no first start out, and a later one still shows itself to it', async () => {
  const { folder, fill } = disk!
  fill(0)
  const heard: string[][] = []
  const { first, release } = claimFolder(folder, [], words => heard.push(words))
  expect(first).toBe(true)
  // An empty file is the sign of a later start that had no room for its words. It is heard once,
  // as an empty list, and not passed over.
  writeFileSync(join(folder, 'started-again', 'no-room-for-words.json'), '')
  await expect.poll(() => heard).toEqual([[]])
  release()
})

test('a window that somebody closed comes back when it is shown, and one whose browser died by itself', async () => {
  const first = start()
  await expect.poll(() => first.said).toContain('loaded')
  const person = await personAtWindow(folder)
  first.said.length = 0
  // The person's closing is refused by `may`, yet the window goes: the page is loaded again out of
  // sight, and 'closed' is not said.
  await (await person.window('Application')).close()
  // The page goes on unseen.
  await expect.poll(() => first.said).toEqual(['may it close', 'loaded'])
  first.tell('show')
  // The first two entries are those of the closing above.
  await expect.poll(() => first.said.slice(2)).toEqual(['shown', 'loaded'])

  first.said.length = 0
  await person.crashBrowser()
  // Nothing was told to the program here; it has to load the page again by itself.
  await expect.poll(() => first.said).toEqual(['lost browser', 'loaded'])
  // The earlier connection belonged to the browser that died, so the window is looked for anew.
  const again = await personAtWindow(folder)
  await (await again.window('Application')).sees('here')
  again.leave()
  first.tell('quit')
  expect(await once(first.process, 'exit')).toEqual([0, null])
})

test('it starts again when it was asked to, once the first has ended', async () => {
  const first = start()
  await expect.poll(() => first.said).toContain('loaded')
  first.tell('relaunch')
  await once(first.process, 'exit')
  // The new one speaks through what it inherited.
  await expect.poll(() => first.said.filter(word => word === 'loaded')).toHaveLength(2)
  // The relaunched process is no child of this test, so it is told to quit by the words of one
  // more start, which itself leaves with 0.
  const second = start('quit')
  expect(await once(second.process, 'exit')).toEqual([0, null])
  // The first process said this line too, but before the second 'loaded'; as the last entry it can
  // only come from the relaunched one.
  await expect.poll(() => first.said.at(-1)).toBe('process ends')
})
