/*
 * Tries the start and end of the background service with real processes: many starts at once, a
 * killed or frozen service, a false record, and builds of different age. What ties the cases
 * together is `engine-service.json` in the data folder, which names the process of the service;
 * some tests read it and others put a false one there. The concurrent tests each take a person of
 * their own through `someone`, and two shared lists let the end clear up after all of them.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { appendFileSync, mkdirSync, readFileSync, rmdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { processAlive } from '../src/base/process-alive.ts'
import { THROUGH_SERVICE } from '../tool/run-in-service.ts'
import { writeAt } from './support/folder-with.ts'
import { compileModule, startModule } from './support/module-process.ts'
import { atTerminal, ended, type Terminal } from './support/quarn.ts'
import { tempFolder } from './support/temp-folder.ts'

const NO_LOGIN = { VELLORAN_SERVICE_NO_LOGIN: '1' }
const started: ChildProcess[] = []
const people: Terminal[] = []
// Child processes are killed outright, while services are stopped through the command, as the test
// holds no handle on them.
afterAll(async () => {
  for (const child of started) child.kill('SIGKILL')
  await Promise.all(people.map(person => person.quarn('service stop')))
})

function someone(env = {}): Terminal {
  const person = atTerminal('Ann', { ...NO_LOGIN, ...env })
  people.push(person)
  return person
}

test('thirty services that start at once end as one, and the next takes over from one that was killed', async () => {
  const folder = tempFolder()
  const service = compileModule(`
    import { runService } from './src/vault/service/run-service.ts'
    const host = { dataDir: () => process.argv[2], projects: () => [], say() {} }
    runService(host).then(() => console.log('runs'), error => console.log(error.message))
  `)
  const start = () => {
    const child = startModule(service, [folder])
    started.push(child)
    // The first output settles it, whether `runs` or the refusal. A child that prints nothing
    // leaves the promise open until the test times out.
    return new Promise<{ child: ChildProcess; said: string }>(resolve =>
      child.stdout!.once('data', said => resolve({ child, said: String(said).trim() })),
    )
  }
  const all = await Promise.all(Array.from({ length: 30 }, start))
  const running = all.filter(({ said }) => said === 'runs')
  expect(running).toHaveLength(1)
  expect(all.filter(({ said }) => said.startsWith('the service is already running (process '))).toHaveLength(29)
  // Read anew at each call, as the file names another process after the takeover.
  const announced = () => JSON.parse(readFileSync(join(folder, 'engine-service.json'), 'utf8')).pid
  expect(announced()).toBe(running[0]!.child.pid)

  running[0]!.child.kill('SIGKILL')
  // SIGKILL leaves no chance to tidy up, so the next service meets the record of a dead process;
  // this wait makes sure that it is dead by then.
  await vi.waitFor(() => expect(running[0]!.child.signalCode).toBe('SIGKILL'), 120_000)
  const next = await start()
  expect([next.said, announced()]).toEqual(['runs', next.child.pid])
})

test.concurrent('a process id that belongs to another program is neither taken for the service nor ended', async () => {
  const ann = someone()
  const other = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'], { stdio: 'ignore' })
  started.push(other)
  // The process id is alive but no service's, so a check for a live process alone would be fooled.
  // Here the start time is the present; below it is 1000, one second into 1970.
  const file = { v: 1, pid: other.pid, port: 1, token: 'x', startedAt: Date.now() }
  writeFileSync(join(ann.userData, 'engine-service.json'), JSON.stringify(file))
  expect(await ann.quarn('service status')).toContain('no service runs')
  expect(await ann.quarn('service start')).toContain('the service runs now')
  await ann.quarn('service stop')
  writeFileSync(join(ann.userData, 'engine-service.json'), JSON.stringify({ ...file, startedAt: 1000 }))
  expect(await ann.quarn('service stop')).toContain('no service was running')
  // Both stay null while a child runs; an exit code or a signal name would show that it was ended.
  expect(other.exitCode ?? other.signalCode).toBeNull()
})

test.concurrent('whoever starts a service that cannot run hears why', async () => {
  const ann = someone()
  // A folder under the record's name makes the file impossible to write.
  mkdirSync(join(ann.userData, 'engine-service.json'))
  expect(await ann.refused('service start')).toMatch(/^the service did not start: .*engine-service.json/)
  rmdirSync(join(ann.userData, 'engine-service.json'))
})

test.concurrent('a service that hangs is told of, and can be stopped', async () => {
  const ann = someone({ VELLORAN_PACE: '0.1' })
  await ann.quarn('service start')
  const { pid } = JSON.parse(await ann.quarn('service status --json')).status
  // SIGSTOP freezes the process without ending it: its id stays alive while no request gets an
  // answer.
  process.kill(pid, 'SIGSTOP')
  expect(await ann.quarn('service status')).toContain(`(process ${pid}) runs but does not answer`)
  expect(await ann.quarn('service stop')).toBe('the service has stopped\n')
  expect(processAlive(pid)).toBe(false)
})

test.concurrent('a newer build replaces the service of an older one, which leaves a newer one alone', async () => {
  const ann = someone()
  // The parameter's name becomes the key: '1.4.0' gives `{ VELLORAN_CLIENT_VERSION: '1.4.0' }`.
  const version = (VELLORAN_CLIENT_VERSION: string) => ({ VELLORAN_CLIENT_VERSION })
  const build = async () => JSON.parse(await ann.quarn('service status --json')).status.build
  await ann.quarn('service start', '.', version('1.4.0'))
  expect(await ann.quarn('service start', '.', version('1.5.0'))).toContain('the service runs now')
  expect(await build()).toBe('1.5.0')
  expect(await ann.quarn('service start', '.', version('1.4.0'))).toContain('runs already')
  expect(await build()).toBe('1.5.0')
})

test.concurrent('a command that is to go through the service prints and ends as it does by itself', async () => {
  const ann = someone()
  writeAt(join(ann.home, 'plans', 'a.txt'), 'one\n')
  await ann.quarn('init plans -m "é"')
  await ann.quarn('service start')
  const made = async () => JSON.parse(await ann.quarn('service status --json')).status.calls.made
  const there = { [THROUGH_SERVICE]: '1' }
  // Each command runs twice in the same folder, so the first run must change nothing for the two
  // results to be comparable.
  for (const one of ['add nowhere.txt', 'unstage nowhere.txt', 'commit nowhere.txt', 'add --oops']) {
    const through = await ended(ann.begin(one, 'plans', there))
    expect(through, one).toEqual(await ended(ann.begin(one, 'plans')))
  }
  appendFileSync(join(ann.home, 'plans', 'a.txt'), 'more\n')
  expect(await ann.quarn('commit -m more', 'plans', there)).toMatch(/^saved #\d+ {2}[0-9a-f]{12}\n$/)
  // Four commands from the loop and the commit make five; the runs without the variable do not
  // count.
  expect(await made()).toBe(5)
})
