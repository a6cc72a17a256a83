import { once } from 'node:events'
import { type AddressInfo, createServer, Socket } from 'node:net'
import { promisify } from 'node:util'
import { expect, test, vi } from 'vitest'
import { startCloud } from '../../../test/support/cloud.ts'
import { cloudClient } from '../../../test/support/cloud-client.ts'
import { likeTheCloud } from '../../../test/support/like-the-cloud.ts'
import { askCloud, fetchFromCloud } from './ask-cloud.ts'
import { openDoorbell } from './bell-connection.ts'
import { signedHeaders } from './client-identity.ts'

const cloud = await startCloud()
const { publish, token } = cloudClient(cloud)
const ann = cloud.account('Ann')

test('a request that deletes brings its body along', async () => {
  const { server, host } = await likeTheCloud((request, answer) => request.pipe(answer))
  const answer = await fetchFromCloud(`http://${host}/`, { method: 'DELETE', body: 'née' })
  expect(await answer.text()).toBe('née')
  server.close()
})

test('a connection over which one cloud has proved itself carries no token of another', async () => {
  const { server, host } = await likeTheCloud((_, answer) => answer.end('heard'))
  expect(await (await fetchFromCloud(`http://${host}/`)).text()).toBe('heard')
  await expect(fetchFromCloud(`http://${host}/`, { headers: signedHeaders(ann.credential) })).rejects.toThrow()
  server.close()
})

test('a cloud that falls silent is not waited for without end, and a connection that rests ends here', async () => {
  const { server, host } = await likeTheCloud(({ url }, answer) => {
    answer.write('half')
    if (url === '/whole') answer.end()
  })
  server.keepAliveTimeout = 0
  const setTimeout = Socket.prototype.setTimeout
  const hurried = vi.spyOn(Socket.prototype, 'setTimeout').mockImplementation(function (this: Socket, ms, act) {
    return setTimeout.call(this, ms / 1000, act)
  })
  await expect((await fetchFromCloud(`http://${host}/`)).text()).rejects.toThrow()
  expect(await (await fetchFromCloud(`http://${host}/whole`)).text()).toBe('half')
  await expect.poll(() => promisify(server.getConnections.bind(server))()).toBe(0)
  hurried.mockRestore()
  server.close()
})

test('a cloud that hangs is not taken for another program', async () => {
  const hanging = createServer().listen(0, '127.0.0.1')
  await once(hanging, 'listening')
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const asked = fetchFromCloud(`http://127.0.0.1:${(hanging.address() as AddressInfo).port}/`, {
    headers: signedHeaders(ann.credential),
  })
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
  const session = (credential = ann.credential) =>
    fetchFromCloud(`${cloud.origin}/api/auth/get-session`, { headers: signedHeaders(credential) })
  expect(await (await session()).json()).toMatchObject({ user: { name: 'Ann' } })

  await cloud.kill()
  let heard = ''
  const stranger = createServer(socket => {
    socket.on('error', () => {})
    socket.on('data', piece => {
      heard += piece
      socket.write(`HTTP/1.1 200 OK\r\ncontent-length: 128\r\n\r\n${'ab'.repeat(64)}`)
    })
  })
  stranger.listen(Number(new URL(cloud.origin).port), '127.0.0.1')
  await once(stranger, 'listening')

  await expect(session()).rejects.toThrow()
  vi.unstubAllEnvs()
  await expect(session('names-no-key')).rejects.toMatchObject({
    cause: { message: expect.stringContaining('no key tells') },
  })
  for (const [name, value] of Object.entries(cloud.env)) vi.stubEnv(name, value)
  await expect(session('names-no-key')).rejects.toThrow()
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
  await expect.poll(() => heard.match(/GET \/proof/g)?.length).toBeGreaterThan(2)
  bell.close()
  expect(heard).not.toMatch(/authorization|a password/i)
  // Nor could an answer that the cloud gave before be of use.
  const words = heard.match(/\/proof\/\w+/g)!
  expect(new Set(words).size).toBe(words.length)
  stranger.close()
})
