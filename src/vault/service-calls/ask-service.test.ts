/*
 * Runs the lookup, the requests and the start lock of a background service against real local
 * servers and child processes. Most cases write an announcement or a lock into a fresh folder,
 * then check whether it is believed. The fake service announces this test process as its own, so a
 * case changes one detail, such as the token, the id or the owner, to have it refused. Servers and
 * children gather in two shared lists that are emptied after each test.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { fakeService } from '../../../test/support/fake-service.ts'
import { compileModule, startModule } from '../../../test/support/module-process.ts'
import { become, newPerson } from '../../../test/support/person.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import {
  askPatiently,
  askService,
  findService,
  ownService,
  readServiceFile,
  runsService,
  type ServiceFile,
  serviceAlive,
  serviceFileIn,
  wasSilent,
} from './ask-service.ts'
import { releaseStartLock, SERVICE_LOCK, takeStartLock } from './service-start-lock.ts'

const servers: Server[] = []
const children: ChildProcess[] = []
// Emptying the lists with splice keeps a later test from ending the same children and servers
// again.
afterEach(() => {
  for (const child of children.splice(0)) child.kill('SIGKILL')
  for (const server of servers.splice(0)) server.close()
})

async function serviceThatAnswers(status: number, body: string): Promise<ServiceFile> {
  const server = createServer((asked, answer) => {
    const known = asked.headers.authorization === 'Bearer secret'
    // Without resume the request's body stays unread, its end never comes and no answer is sent.
    asked.resume().on('end', () => answer.writeHead(known ? status : 401).end(body))
  })
  servers.push(server)
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  const { port } = server.address() as AddressInfo
  return { v: 1, pid: process.pid, port, token: 'secret', startedAt: Date.now() }
}

test('a service is found by its file, its process and its answer', async () => {
  const folder = tempFolder()
  const announce = (service: object) => writeFileSync(serviceFileIn(folder), JSON.stringify(service))
  expect(await findService(folder)).toBeNull()
  const service = await serviceThatAnswers(200, '{"up":1}')
  announce(service)
  expect(await findService(folder)).toEqual({ file: service, status: { up: 1 } })

  // One second after 1970: too old for this process, whose command line doesn't vouch for it
  // either.
  const beforeTheMachineStarted = { ...service, startedAt: 1000 }
  // The wrong token gets a 401, and the other two fail before anything is asked.
  for (const other of [{ ...service, token: 'wrong' }, { ...service, pid: 4_194_999 }, beforeTheMachineStarted]) {
    announce(other)
    expect(await findService(folder)).toBeNull()
  }
  announce({ ...service, v: 2 })
  expect(readServiceFile(folder)).toBeNull()
})

/** A process that was started with these words. */
function startedWith(...words: string[]): number {
  // The interval keeps the process alive until it is killed; the words end its command line, where
  // "service run" is looked for.
  const child = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)', ...words], { stdio: 'ignore' })
  children.push(child)
  return child.pid!
}

test('a service that started while the clock was years behind is still found once that is right', async () => {
  // With so early a start only the command line can vouch for the process. Windows isn't asked for
  // it here, so there the answer is false.
  const run = (...words: string[]) => ({ pid: startedWith(...words), startedAt: 1000 })
  const service = run('service', 'run')
  // In its first moment a process has no command line yet.
  await expect.poll(() => serviceAlive(service)).toBe(process.platform !== 'win32')
  expect(serviceAlive(run('something', 'else'))).toBe(false)
})

test("another person's process that has a dead service's id by now is asked nothing and holds nothing", async () => {
  const folder = tempFolder()
  // This server would answer 200, so a null below comes from the process check alone.
  const theirs = await serviceThatAnswers(200, '{}')
  writeFileSync(serviceFileIn(folder), JSON.stringify(theirs))
  writeFileSync(join(folder, SERVICE_LOCK), JSON.stringify({ pid: theirs.pid, token: 'x', at: Date.now() }))
  // EPERM is how the system says that a process exists but belongs to somebody else.
  const notPermitted = Object.assign(new Error('kill EPERM'), { code: 'EPERM' })
  const kill = vi.spyOn(process, 'kill').mockImplementation(() => {
    throw notPermitted
  })
  expect(await findService(folder)).toBeNull()
  releaseStartLock(takeStartLock(folder))
  kill.mockRestore()
})

test.runIf(process.platform === 'linux')(
  "another person's program at a dead service's port is asked nothing",
  async () => {
    const folder = tempFolder()
    writeFileSync(serviceFileIn(folder), JSON.stringify(await serviceThatAnswers(200, '{}')))
    // Found first, so that the null after it can only come from the changed user.
    expect(await findService(folder)).not.toBeNull()
    // The argument is worked out while the spy still calls the real function, so this is the real
    // user's id plus one.
    const user = vi.spyOn(process, 'getuid').mockReturnValue(process.getuid!() + 1)
    expect(await findService(folder)).toBeNull()
    user.mockRestore()
  },
)

test('an answer that is no JSON keeps its status, and silence is no answer', async () => {
  const service = await serviceThatAnswers(500, 'broken')
  // The é takes two bytes: the body has 9 letters but a content-length of 10.
  expect(await askService(service, 'POST', '/v1/x?y=1', { a: 'é' })).toEqual({ status: 500, json: null })
  expect(await askService({ ...service, port: 1 }, 'GET', '/')).toBeNull()
  // Takes the connection and never answers, so the 50 ms timeout has to end the request.
  const silent = createServer(() => {})
  servers.push(silent)
  await new Promise<void>(done => silent.listen(0, '127.0.0.1', done))
  const { port } = silent.address() as AddressInfo
  expect(await askService({ ...service, port }, 'GET', '/', undefined, 50)).toBeNull()
  silent.closeAllConnections()
})

test('a silence counts as one, however busy this process was as it began to wait', async () => {
  become(newPerson('Ann'))
  const noAnswer = (ms: number) => new Promise<null>(late => setTimeout(late, ms, null))
  // Blocks for 20 ms without letting the event loop turn. Timers count from the loop's older time,
  // so a wait of 50 ms may last only about 30 by the clock and must still count as silence.
  const until = performance.now() + 20
  while (performance.now() < until);
  await askPatiently(50, noAnswer)
  expect(wasSilent()).toBe(true)
})

test('of many starters at once only one gets the lock, also when a stale one lies there', async () => {
  const folder = tempFolder()
  writeFileSync(join(folder, SERVICE_LOCK), JSON.stringify({ pid: 4_194_999, token: 'x', at: Date.now() }))
  // Each starter lives on after its word, since the lock of a process that has ended would be free
  // for the next.
  const starter = compileModule(`
    import { takeStartLock } from './src/vault/service-calls/service-start-lock.ts'
    try { takeStartLock(process.argv[2]); process.stdout.write('had') } catch (error) { process.stdout.write(error.message) }
    setTimeout(() => {}, 60_000)
  `)
  const starters = Array.from({ length: 6 }, () => startModule(starter, [folder]))
  const said = await Promise.all(starters.map(async ({ stdout }) => String((await once(stdout!, 'data'))[0])))
  for (const process of starters) process.kill()
  expect(said.filter(text => text === 'had').length).toBe(1)
  expect(said.filter(text => /^the service is already running \(process \d+, starting\)$/.test(text)).length).toBe(5)
})

test.skipIf(process.platform === 'win32')('a Mac knows a service, however long its command line', async () => {
  vi.stubEnv('COLUMNS', '79')
  // The 100 letters push "service run" beyond the 79 columns, where a cut line would lose it.
  const pid = startedWith('x'.repeat(100), 'service', 'run')
  await expect.poll(() => runsService(pid, false, 'darwin')).toBe(true)
  vi.unstubAllEnvs()
})

/**
 * The parent process is alive, but it is neither this process nor one started as a service.
 */
const other = () => process.ppid
const service = () => startedWith('service', 'run')
// Each row gives the lock's holder, its age in ms, the outcome, and whether a service file names
// the same process. An age of Date.now() puts the lock's time near 0, in 1970.
test.each([
  ['of a live process that is starting', other, 0, 'starting', false],
  ['of a live process that never announced itself', other, 61_000, 'had', false],
  ['written before the machine started', other, Date.now(), 'had', false],
  ['of the announced service', service, 61_000, 'running', true],
  ['of a program that has the id of the announced service by now', other, 61_000, 'had', true],
  ['of this very process, as in a container that starts again', () => process.pid, 0, 'had', true],
])('a start lock %s', async (_name, holder, ageMs, end, isAnnounced) => {
  const folder = tempFolder()
  const [pid, at] = [holder(), Date.now() - ageMs]
  writeFileSync(join(folder, SERVICE_LOCK), JSON.stringify({ pid, token: 'theirs', at }))
  if (isAnnounced)
    writeFileSync(serviceFileIn(folder), JSON.stringify({ v: 1, pid, port: 1, token: 't', startedAt: at }))
  if (end !== 'had') {
    const words = `the service is already running (process ${pid}${end === 'starting' ? ', starting' : ''})`
    expect(() => takeStartLock(folder)).toThrow(words)
    // A token other than the lock's "theirs" must leave the file in place.
    releaseStartLock({ file: join(folder, SERVICE_LOCK), token: 'mine' })
    expect(existsSync(join(folder, SERVICE_LOCK))).toBe(true)
    return
  }
  // Taking over writes a new token, and releasing with that one removes the file.
  releaseStartLock(takeStartLock(folder))
  expect(existsSync(join(folder, SERVICE_LOCK))).toBe(false)
})

test('the service of another sign-in is not ours', async () => {
  const cleo = newPerson('Cleo')
  become(cleo)
  // The service runs and answers, so only the account in its status can rule it out.
  const service = await fakeService(cleo, { '/v1/status': { account: 'somebody else' } })
  expect(await ownService()).toBeNull()
  service.end()
})
