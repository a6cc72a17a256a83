/*
 * Checks how requests to a cloud on this machine behave when the other end is slow, silent or a
 * different program. Most tests set up a small server on a loopback port and watch what the client
 * sends or how it fails. The last one stops the real test cloud, listens on its port and records
 * what arrives there. The cloud and the account are shared, so the test that kills the cloud has
 * to stay last among those that need it.
 */
import { once } from 'node:events'
import { createServer as createHttpServer } from 'node:http'
import { type AddressInfo, createServer, Socket } from 'node:net'
import { promisify } from 'node:util'
import { expect, test, vi } from 'vitest'
import { startCloud } from '../../../test/support/cloud.ts'
import { cloudClient } from '../../../test/support/cloud-client.ts'
import { askCloud } from './ask-cloud.ts'
import { openDoorbell } from './bell-socket.ts'
import { signedHeaders } from './client-identity.ts'
import { fetchFromCloud } from './fetch-from-cloud.ts'

const cloud = await startCloud()
const { publish, token } = cloudClient(cloud)
const ann = cloud.account('Ann')

test('a request that deletes brings its body along', async () => {
  const echo = createHttpServer((request, answer) => request.pipe(answer)).listen(0, '127.0.0.1')
  await once(echo, 'listening')
  const { port } = echo.address() as AddressInfo
  // The body is three characters but four bytes in UTF-8, so a length counted in characters would
  // cut the echo short.
  const answer = await fetchFromCloud(`http://127.0.0.1:${port}/`, { method: 'DELETE', body: 'née' })
  expect(await answer.text()).toBe('née')
  echo.close()
})

test('a cloud that falls silent is not waited for without end, and a connection that rests ends here', async () => {
  const server = createHttpServer(({ url }, answer) => {
    // The path / gets these four bytes and no end, so its reader waits; /whole gets the same bytes
    // and a proper end.
    answer.write('half')
    if (url === '/whole') answer.end()
  }).listen(0, '127.0.0.1')
  // Zero turns off the server's own closing of idle connections, so the count can reach 0 further
  // down only if the client closes them.
  server.keepAliveTimeout = 0
  await once(server, 'listening')
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const setTimeout = Socket.prototype.setTimeout
  // Socket timeouts run a thousand times faster here: a limit of 300000 ms fires after 300 ms.
  const hurried = vi.spyOn(Socket.prototype, 'setTimeout').mockImplementation(function (this: Socket, ms, act) {
    return setTimeout.call(this, ms / 1000, act)
  })
  await expect((await fetchFromCloud(`${origin}/`)).text()).rejects.toThrow()
  expect(await (await fetchFromCloud(`${origin}/whole`)).text()).toBe('half')
  await expect.poll(() => promisify(server.getConnections.bind(server))()).toBe(0)
  hurried.mockRestore()
  server.close()
})

test('a cloud that hangs is not taken for another program', async () => {
  const hanging = createServer().listen(0, '127.0.0.1')
  await once(hanging, 'listening')
  // Just setTimeout is faked; the real sockets go on working.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const asked = fetchFromCloud(`http://127.0.0.1:${(hanging.address() as AddressInfo).port}/`, {
    headers: signedHeaders(ann.credential),
  })
  // The expectation is attached before the clock moves, so the rejection has a handler when it
  // comes.
  const refused = expect(asked).rejects.toMatchObject({ cause: { message: 'no answer in time' } })
  await once(hanging, 'connection')
  await vi.advanceTimersByTimeAsync(10_000)
  await refused
  vi.useRealTimers()
  hanging.close()
})

test("whoever takes the port of a stopped cloud is told nobody's token, by no road", async () => {
  const { id, copy } = await publish(ann, { 'a.txt': 'one' })
  const jwt = await token(ann, { repository: id })
  const session = () =>
    fetchFromCloud(`${cloud.origin}/api/auth/get-session`, { headers: signedHeaders(ann.credential) })
  // Shows that the credential works while the cloud runs, so the later failure of the same request
  // comes from the change of listener.
  expect(await (await session()).json()).toMatchObject({ user: { name: 'Ann' } })

  await cloud.kill()
  let heard = ''
  const stranger = createServer(socket => {
    // Without a listener, a connection reset by the client would throw and end the test run.
    socket.on('error', () => {})
    socket.on('data', piece => {
      heard += piece
      // A well-formed 200 whose 128 characters match its content-length, so the client must refuse
      // it for what it says, not for a broken answer.
      socket.write(`HTTP/1.1 200 OK\r\ncontent-length: 128\r\n\r\n${'ab'.repeat(64)}`)
    })
  })
  stranger.listen(Number(new URL(cloud.origin).port), '127.0.0.1')
  await once(stranger, 'listening')

  await expect(session()).rejects.toThrow()
  for (const [name, value] of Object.entries(cloud.env)) vi.stubEnv(name, value)
  const signIn = { method: 'POST', body: 'a password' }
  await expect(askCloud(`${cloud.origin}/api/sign-in/password`, signIn)).rejects.toThrow('another program answers')
  vi.unstubAllEnvs()
  const bell = openDoorbell({
    url: `${cloud.origin.replace('http', 'ws')}/v1/repositories/${id}/doorbell`,
    token: async () => jwt,
    forgetToken: () => {},
    wanted: () => true,
    onMessage: () => {},
  })
  expect((await copy.online(jwt, 'push')).out).toContain('Disconnected')
  // The match gives undefined until something is heard, and poll then tries again. The count
  // covers each request since the stranger began to listen, not the doorbell's alone.
  await expect.poll(() => heard.match(/GET \/proof/g)?.length).toBeGreaterThan(2)
  bell.close()
  // Stands after all the roads have been tried, since heard gathers what each of them sent; header
  // names match in either case.
  expect(heard).not.toMatch(/authorization|a password/i)

  if (process.platform === 'linux') {
    const getuid = vi.spyOn(process, 'getuid').mockReturnValue(4242)
    await expect(askCloud(cloud.origin)).rejects.toThrow('another program answers')
    getuid.mockRestore()
  }
  stranger.close()
})
