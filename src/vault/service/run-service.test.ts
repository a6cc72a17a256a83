import { once } from 'node:events'
import { rmSync, writeFileSync } from 'node:fs'
import { request } from 'node:http'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { askService, findService, type ServiceFile } from '../service-calls/ask-service.ts'
import { eventsPath, UI_NOT_OPEN } from '../service-calls/show-in-app.ts'
import { runService, type ServiceHandle } from './run-service.ts'
import type { RingNews, ServiceHost, ServicePushed } from './service-host.ts'

const STAMP = { build: '1.4.0', kelm: null }
const PLANS = { path: '/home/ann/plans', name: 'plans', repository: 'a'.repeat(32) }

const running: ServiceHandle[] = []
afterEach(async () => {
  // `splice(0)` empties the list while handing over its services. One that a test has stopped
  // already does no harm here: `stop` returns early the second time, and `stopped` has settled.
  for (const service of running.splice(0)) {
    service.stop()
    await service.stopped
  }
})

/**
 * Starts a service on the fake host; fields given in `host` replace the defaults, as they are
 * spread last. A start that throws is not entered in `running`, so nothing of it is stopped later.
 */
async function start(host: Partial<ServiceHost> = {}) {
  const folder = tempFolder()
  const log: string[] = []
  const bells = new Map<string, (news: RingNews) => void>()
  const service = await runService({
    dataDir: () => folder,
    projects: () => [PLANS],
    openBell: ({ path }, onNews) => {
      bells.set(path, onNews)
      return {
        open: true,
        // Comes back as `queued: 2` in the status of the project.
        pending: () => 2,
        sent: () => ({ socket: 0, http: 0 }),
        send() {},
        tagsSince: version => (version === 7 ? { version: 8, since: 7, changes: [['a.txt', null]] } : null),
        async presence() {},
        close: () => void bells.delete(path),
      }
    },
    say: line => void log.push(line),
    stamp: () => STAMP,
    ...host,
  })
  running.push(service)
  const file: ServiceFile = { v: 1, pid: process.pid, port: service.port, token: service.token }
  const ask = (method: string, path: string, body?: unknown) => askService(file, method, path, body)
  return { service, folder, log, bells, file, ask }
}

/** One request as it stands; the answer's status, or null when the connection was dropped. */
function knock(port: number, headers: Record<string, string>, body?: string): Promise<number | null> {
  return new Promise(resolve => {
    const method = body === undefined ? 'GET' : 'POST'
    const path = body === undefined ? '/v1/status' : '/v1/moved'
    // `agent: false` gives the request a connection of its own, so one that the service drops
    // cannot disturb the next. Node fills in the Host header with address and port unless
    // `headers` names another.
    const asked = request({ host: '127.0.0.1', port, method, path, headers, agent: false }, answer => {
      answer.resume()
      resolve(answer.statusCode ?? 0)
    })
    asked.on('error', () => resolve(null))
    asked.end(body)
  })
}

test('only programs of this person on this machine come in', async () => {
  const { service } = await start()
  const authorization = `Bearer ${service.token}`
  // A missing or wrong token gives 401; a foreign Host, or an Origin header of whatever value,
  // gives 403 even with the right token.
  const cases: [headers: Record<string, string>, status: number][] = [
    [{ authorization }, 200],
    [{ authorization, host: `localhost:${service.port}` }, 200],
    [{}, 401],
    [{ authorization: `Bearer ${'0'.repeat(64)}` }, 401],
    [{ authorization: 'Bearer x' }, 401],
    // A page of another site whose name was made to point here, and one that knows the token.
    [{ authorization, host: 'evil.example' }, 403],
    [{ authorization, host: '[::1]:80' }, 403],
    [{ authorization, origin: 'http://localhost' }, 403],
  ]
  for (const [headers, status] of cases)
    expect(await knock(service.port, headers), JSON.stringify(headers)).toBe(status)
  // `{"path":""}` has 11 characters, so `filled(8192)` holds 8181 times `é`. That letter takes two
  // bytes in UTF-8, which makes 16,373 bytes: the limit tested here counts characters, and one
  // more has the connection dropped without an answer.
  const filled = (length: number) => JSON.stringify({ path: '' }).replace('""', `"${'é'.repeat(length - 11)}"`)
  expect(filled(8192)).toHaveLength(8192)
  expect(await knock(service.port, { authorization }, filled(8192))).toBe(200)
  expect(await knock(service.port, { authorization }, filled(8193))).toBeNull()
})

test('an edit of a large file is heard', async () => {
  const { ask } = await start()
  // Hook calls carry whole files, so this route has to take far more than the 8192 characters at
  // which `/v1/moved` ends.
  const payload = {
    cwd: '/home/ann',
    tool_name: 'Write',
    tool_input: { file_path: 'a', content: 'x'.repeat(5_000_000) },
  }
  expect(await ask('POST', '/v1/hook-cmd', { client: 'codex', event: 'PostToolUse', payload })).toMatchObject({
    status: 200,
  })
})

test("a hook without this machine's key is refused before its body has come", async () => {
  const { service } = await start({ hookKey: () => 'a'.repeat(48) })
  const path = `/v1/hook/${'b'.repeat(48)}/claude-code/Stop`
  const headers = { 'content-length': 900_000 }
  const asked = request({ host: '127.0.0.1', port: service.port, method: 'POST', path, headers, agent: false })
  // One byte of the announced 900,000 is sent and the request is never ended, so an answer can
  // come only if the service decides by the key in the path.
  asked.on('error', () => {}).write('{')
  const [answer] = await once(asked, 'response')
  expect(answer.statusCode).toBe(401)
  // An unfinished request is no idle connection, and could hold up the stop until `CLOSE_MS` has
  // passed.
  asked.destroy()
})

test('one service runs in a folder, and it leaves nothing behind', async () => {
  const { service, folder, file, log } = await start()
  expect((await findService(folder))?.status).toMatchObject({ ok: true, port: service.port, ...STAMP })
  await expect(start({ dataDir: () => folder })).rejects.toThrow(
    `the service is already running (process ${process.pid}, port ${service.port})`,
  )
  expect((await askService(file, 'POST', '/v1/stop'))?.json).toEqual({ ok: true, stopping: true })
  await service.stopped
  expect(await findService(folder)).toBeNull()
  expect(log.at(-1)).toBe('stopped')
  // Would throw if the announcement or the start lock of the first service were still in the
  // folder.
  await start({ dataDir: () => folder })
})

test.each([
  ['went with its data folder', (file: string) => rmSync(file)],
  ["gave way to another's", (file: string) => writeFileSync(file, '{"v":1,"pid":1,"port":1,"token":"x"}')],
])('a service whose announcement %s ends by itself', async (_, lose) => {
  // The announcement is looked at in the rescan timer, which would otherwise first run after 30
  // seconds.
  const { service, folder } = await start({ rescanMs: 20 })
  lose(join(folder, 'engine-service.json'))
  await service.stopped
})

test('a project is heard from its publishing on, and its news reach every linked process', async () => {
  const listed = [PLANS]
  const rang = vi.fn()
  const { bells, ask, file, log } = await start({ projects: () => listed, rang })
  const events: string[] = []
  const asked = request({
    ...{ host: '127.0.0.1', port: file.port, path: '/v1/events' },
    headers: { authorization: `Bearer ${file.token}` },
  })
  // One chunk may carry several events, one a line.
  asked.on('response', answer => answer.on('data', chunk => events.push(...String(chunk).trim().split('\n'))))
  asked.on('error', () => {})
  asked.end()
  // The hello shows that the stream is linked; the bells ring only after that.
  await vi.waitFor(() => expect(events[0]).toContain('"kind":"hello"'), 120_000)

  const more = { ...PLANS, path: '/home/ann/more', name: 'more' }
  expect((await ask('POST', '/v1/send', { path: more.path }))?.status).toBe(404)
  listed.push(more)
  // No rescan is asked for: `heardAt` scans by itself when it does not know a path. The slash at
  // the end makes no difference, since `pathKey` gives the same key for both spellings.
  expect((await ask('POST', '/v1/send', { path: `${more.path}/` }))?.status).toBe(200)
  expect((await ask('POST', '/v1/send', { path: more.path, account: 'somebody else' }))?.status).toBe(409)
  for (const kind of ['head', 'outbox', 'presence-ask']) bells.get(PLANS.path)!({ kind, at: 1, msg: { kind } })
  // The hello and two of the three news; `rang` hears of just one of them, with the count 1.
  await vi.waitFor(() => expect(events).toHaveLength(3), 120_000)
  expect(JSON.parse(events[1]!)).toMatchObject({ kind: 'ring', path: PLANS.path, news: { kind: 'head' } })
  expect(rang.mock.calls).toEqual([[PLANS.path, 1]])

  // The same path with another repository counts as another project: the old one is let go, and
  // the new one begins with 0 rings.
  listed.splice(0, 2, { ...PLANS, repository: 'b'.repeat(32) })
  expect((await ask('POST', '/v1/rescan'))?.json).toMatchObject({ projects: [{ rings: 0, queued: 2 }] })
  expect(log.slice(-3)).toEqual(['stopped hearing plans', 'stopped hearing more', `hearing plans (${'b'.repeat(32)})`])
  asked.destroy()
})

test('a project whose cloud copy went is heard again once that is back', async () => {
  const { bells, ask } = await start()
  const before = bells.get(PLANS.path)!
  for (const kind of ['gone', 'outbox']) before({ kind, at: 1, msg: { kind } })
  // What agents were told is kept for a count of rings, which may not begin anew.
  expect((await ask('POST', '/v1/rescan'))?.json).toMatchObject({ projects: [{ rings: 2 }] })
  // A different callback under the same path means that `openBell` was called again.
  expect(bells.get(PLANS.path)).not.toBe(before)
})

// The fake bell knows version 7 alone, and its null for 9 becomes a 404. The last three are no
// version numbers and end the same way.
test.each([
  ['7', 200],
  ['9', 404],
  ['-1', 404],
  ['1.5', 404],
  ['x', 404],
])('tags since %s: %i', async (seq, status) => {
  const { ask } = await start()
  expect((await ask('GET', `/v1/tags-since?path=${PLANS.path}&seq=${seq}`))?.status).toBe(status)
})

test('a bell that can only ring is heard, and asked for nothing more', async () => {
  const { ask } = await start({ openBell: () => ({ open: true, close() {} }) })
  expect((await ask('POST', '/v1/send', { path: PLANS.path }))?.status).toBe(404)
  expect((await ask('GET', `/v1/tags-since?path=${PLANS.path}&seq=7`))?.status).toBe(404)
  const nothing = { queued: 0, sent: { socket: 0, http: 0 } }
  expect((await ask('GET', '/v1/status'))?.json).toMatchObject({ projects: [nothing] })
})

test('pushes asked for while one runs make one more', async () => {
  // Holds the resolvers of the pushes under way, so that the test decides when each one returns.
  const ends: ((pushed: ServicePushed) => void)[] = []
  const push = vi.fn(() => new Promise<ServicePushed>(resolve => void ends.push(resolve)))
  const { ask, service, log } = await start({ push, identity: () => 'ann' })
  const body = { path: PLANS.path, identity: 'ann', ...STAMP }
  const answers = [await ask('POST', '/v1/push', body), await ask('POST', '/v1/push', body)]
  expect((await ask('POST', '/v1/push', body))?.json).toEqual({ ok: true, queued: true, behind: true })
  expect(answers.map(answer => answer?.json)).toMatchObject([{ queued: true }, { behind: true }])
  // A push that returns with `ok: false` has not thrown, so the loop goes on to its repeat and
  // `made` counts this one too.
  ends[0]!({ ok: false, outcome: 'unreachable', error: 'no cloud' })
  await vi.waitFor(() => expect(ends).toHaveLength(2), 120_000)
  ends[1]!({ ok: true, outcome: 'sent' })
  await vi.waitFor(() => expect(service.status()).toMatchObject({ pushing: 0, pushed: 2 }), 120_000)
  expect(log.slice(-2)).toEqual(['pushed plans: unreachable (no cloud)', 'pushed plans: sent'])

  const refused = async (more: object) => (await ask('POST', '/v1/push', { ...body, ...more }))?.json
  expect(await refused({ identity: 'bob' })).toMatchObject({ code: 'identity' })
  // The age is that of the service: 1.4.0 is older than the caller's 1.5.0.
  expect(await refused({ build: '1.5.0' })).toMatchObject({ code: 'build', age: 'older', build: '1.4.0' })
  expect(push).toHaveBeenCalledTimes(2)
})

test('a question for the person is answered by the linked application, and by nobody else', async () => {
  const { ask, file } = await start()
  let id = ''
  const follow = async (path: string, told: number) => {
    const headers = { authorization: `Bearer ${file.token}` }
    const asked = request({ host: '127.0.0.1', port: file.port, path, headers })
    asked.on('response', answer => answer.on('data', chunk => (id = /"id":"(\w+)"/.exec(String(chunk))?.[1] ?? id)))
    asked.on('error', () => {})
    asked.end()
    // `told` is the number of streams that an event went to, so asking until it fits shows that
    // this one is linked.
    await vi.waitFor(
      async () => expect((await ask('POST', '/v1/moved', { path: '/x' }))?.json).toMatchObject({ told }),
      120_000,
    )
    return asked
  }
  // This process shows no questions, and says so where it follows the events.
  const watching = await follow(eventsPath(), 1)
  expect((await ask('POST', '/v1/ui', { ask: { confirm: 'Delete it?' } }))?.json).toMatchObject({
    shown: false,
    error: UI_NOT_OPEN.error,
  })
  const asked = await follow('/v1/events', 2)
  // Not awaited yet, as the answer comes only once `/v1/ui-done` has named the id.
  const answered = ask('POST', '/v1/ui', { ask: { confirm: 'Delete it?' } })
  // Eight random bytes in hexadecimal make 16 characters.
  await vi.waitFor(() => expect(id).toHaveLength(16), 120_000)
  // An unknown id settles nothing, and the question goes on waiting.
  expect((await ask('POST', '/v1/ui-done', { id: 'other' }))?.json).toMatchObject({ ok: false })
  expect((await ask('POST', '/v1/ui-done', { id, yes: true, shown: true }))?.json).toEqual({ ok: true })
  expect((await answered)?.json).toEqual({ ok: true, yes: true, shown: true })
  asked.destroy()
  watching.destroy()
})

test('a damaged announcement is written anew', async () => {
  const { folder } = await start({ rescanMs: 20 })
  // The file is still there but cannot be read, which does not count as lost: the next look, 20 ms
  // later at most, writes it again instead of stopping the service.
  writeFileSync(join(folder, 'engine-service.json'), '{"v":1,')
  await vi.waitFor(async () => expect(await findService(folder)).not.toBeNull(), 120_000)
})
