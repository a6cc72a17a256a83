/*
 * Drives a doorbell once against a real WebSocket server, then against a FakeSocket on a simulated
 * clock, so that heartbeats, back-off and changes of sign-in spanning minutes cost no real time.
 * The tests share the bell and server variables, which are torn down after each one. With the
 * fake, faked() first empties the list of dialled sockets and lets the first dial happen; after
 * that a test emits socket events, moves the clock and reads the length of that list to see when a
 * redial came.
 */
import { EventEmitter, once } from 'node:events'
import { afterEach, expect, test, vi } from 'vitest'
import type WebSocket from 'ws'
import { WebSocketServer } from 'ws'
import { likeTheCloud } from '../../../test/support/like-the-cloud.ts'
import { type Doorbell, type DoorbellOptions, jittered, openDoorbell } from './bell-connection.ts'

let bell: Doorbell | undefined
let server: WebSocketServer | undefined

afterEach(() => {
  // Closed while the fake clock is still in force, so that a pending redial is cleared by the same
  // clock that set it.
  bell?.close()
  server?.close()
  vi.useRealTimers()
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
})

function options(more: Partial<DoorbellOptions> = {}): DoorbellOptions & { heard: unknown[] } {
  const heard: unknown[] = []
  return {
    url: '',
    token: async () => 'token-1',
    forgetToken: vi.fn(),
    wanted: () => true,
    // Thrown late, it would end the process of whoever listens.
    onMessage: async message => {
      // Noted before the throw, so a test can see that the message arrived although its listener
      // failed.
      heard.push(message)
      throw new Error('the disk is full')
    },
    heard,
    ...more,
  }
}

test('a vault that listens: news comes in, questions are answered by their id, a gone project ends it', async () => {
  const cloud = await likeTheCloud()
  server = new WebSocketServer({ server: cloud.server })
  const called = once(server, 'connection')
  const given = options({ url: `ws://${cloud.host}`, heartbeatMs: 50 })
  const opened = new Promise<void>(resolve => void (given.onOpen = resolve))
  bell = openDoorbell(given)
  // The first dial is put off with setImmediate, so right after opening there is no connection to
  // send on.
  expect(bell.post({ kind: 'presence' })).toBe(false)
  const [socket, request] = (await called) as [WebSocket, { headers: Record<string, string> }]
  expect(request.headers.authorization).toBe('Bearer token-1')
  expect(request.headers['x-velloran-protocol']).toBe('1')
  let pings = 0
  socket.on('message', data => {
    const text = String(data)
    // Each pong sets the unanswered count back to zero; without it the third beat would hang up
    // with 4000.
    if (text === 'ping') socket.send('pong', () => pings++)
    else socket.send(JSON.stringify({ kind: 'tags-answer', id: JSON.parse(text).id, status: 200, body: { ok: true } }))
  })
  await opened
  expect(await bell.ask({ id: 'a', kind: 'tags' })).toEqual({ status: 200, body: { ok: true } })
  socket.send('no json')
  socket.send(JSON.stringify({ kind: 'head', save: 'x' }))
  await vi.waitFor(() => expect(given.heard).toEqual([{ kind: 'head', save: 'x' }]), 120_000)
  // More than a vault may leave unanswered.
  await vi.waitFor(() => expect(pings).toBeGreaterThan(3), 120_000)
  expect(bell.open).toBe(true)
  const closed = once(socket, 'close')
  socket.send(JSON.stringify({ kind: 'gone' }))
  // The listener is told of "gone" before the socket is closed, and no redial follows.
  expect((await closed)[0]).toBe(1000)
  expect([bell.open, given.heard.at(-1)]).toEqual([false, { kind: 'gone' }])
  expect(await bell.ask({ id: 'b' })).toBeNull()
})

/** A socket without a network, so that hours pass in a moment. */
class FakeSocket extends EventEmitter {
  static dialled: FakeSocket[] = []
  sent: string[] = []
  closedWith: unknown[] = []

  constructor() {
    super()
    FakeSocket.dialled.push(this)
  }
  send(text: string): void {
    this.sent.push(text)
  }
  /**
   * Emits no "close", like a dead peer: the doorbell has to count the connection as ended by
   * itself.
   */
  close(...how: unknown[]): void {
    this.closedWith = how
  }
  says(message: object): void {
    this.emit('message', JSON.stringify(message), false)
  }
}

async function faked(more: Partial<DoorbellOptions> = {}): Promise<ReturnType<typeof options>> {
  FakeSocket.dialled = []
  vi.useFakeTimers()
  // With 1 as the random number, jittered returns the whole delay, so the waits below are exact
  // upper bounds.
  vi.spyOn(Math, 'random').mockReturnValue(1)
  const given = options({ WebSocketImpl: FakeSocket as unknown as typeof WebSocket, ...more })
  bell = openDoorbell(given)
  // Lets the setImmediate of the first dial run and its token promise settle.
  await vi.advanceTimersByTimeAsync(1)
  return given
}

const dials = () => FakeSocket.dialled.length

test('a vault that never answers is cut off after 45 s and dialled again', async () => {
  await faked()
  const [socket] = FakeSocket.dialled
  socket!.emit('open')
  // Its own limit lies far beyond the 45 s, so the null below comes from the hang-up.
  const asked = bell!.ask({ id: 'a' }, 300_000)
  // The beats at 15 s and 30 s raise the unanswered count to 2, and the one at 45 s finds it there
  // and hangs up. Having lived under 60 s, the connection counts as a first failure, which means a
  // 5 s wait.
  await vi.advanceTimersByTimeAsync(44_900)
  expect(socket!.closedWith).toEqual([])
  await vi.advanceTimersByTimeAsync(100)
  expect(socket!.closedWith[0]).toBe(4000)
  expect(await asked).toBeNull()
  await vi.advanceTimersByTimeAsync(4999)
  expect(dials()).toBe(1)
  await vi.advanceTimersByTimeAsync(1)
  expect(dials()).toBe(2)
})

test('connections that fail are dialled ever more slowly, each with a fresh token', async () => {
  const given = await faked()
  for (const seconds of [5, 10, 30, 60, 120, 300, 300]) {
    FakeSocket.dialled.at(-1)!.emit('error', new Error('refused'))
    // Both events report one failure; the second finds the connection already ended, or the steps
    // would advance twice as fast.
    FakeSocket.dialled.at(-1)!.emit('close')
    const before = dials()
    await vi.advanceTimersByTimeAsync(seconds * 1000 - 1)
    expect(dials()).toBe(before)
    await vi.advanceTimersByTimeAsync(1)
    expect(dials()).toBe(before + 1)
  }
  expect(given.forgetToken).toHaveBeenCalledTimes(7)
})

// With the random number at 1, a moved scope adds 500 ms to what staleWaitMs gives, here 2250,
// while a plain request waits the whole 500 ms.
test.each([
  [{ reason: 'scope', retry_after: 2 }, 2750],
  [{}, 500],
])('asked to reconnect with %o, it redials after %i ms at most', async (why, ms) => {
  const given = await faked()
  FakeSocket.dialled[0]!.emit('open')
  FakeSocket.dialled[0]!.says({ kind: 'reconnect', ...why })
  expect(given.forgetToken).toHaveBeenCalledOnce()
  await vi.advanceTimersByTimeAsync(ms - 1)
  expect(dials()).toBe(1)
  await vi.advanceTimersByTimeAsync(1)
  expect(dials()).toBe(2)
})

test('news for somebody who signed out reaches nobody, and the next one has a connection of their own', async () => {
  vi.stubEnv('VELLORAN_TOKEN', 'of ann')
  const given = await faked({ token: async () => process.env.VELLORAN_TOKEN || null })
  const [socket] = FakeSocket.dialled
  socket!.emit('open')
  vi.stubEnv('VELLORAN_TOKEN', '')
  socket!.says({ kind: 'threads' })
  expect(given.heard).toEqual([])
  expect(socket!.closedWith[0]).toBe(1000)
  await vi.advanceTimersByTimeAsync(600_000)
  expect(dials()).toBe(1)
  vi.stubEnv('VELLORAN_TOKEN', 'of bob')
  // While nobody is signed in, the growing back-off is capped at 15 s, so a new sign-in is noticed
  // within that time.
  await vi.advanceTimersByTimeAsync(15_000)
  expect(dials()).toBe(2)
})

test('closed while it waits for its token, it never dials', async () => {
  let give: (token: string) => void = () => {}
  await faked({ token: () => new Promise(resolve => void (give = resolve)) })
  // Must come before the token is given: dial checks again after awaiting it whether the bell is
  // still wanted.
  bell!.close()
  give('late')
  await vi.advanceTimersByTimeAsync(600_000)
  expect(dials()).toBe(0)
})

test('a delay is spread over its second half', () => {
  // For 0.999 the sum is 500 + 499.5, which rounds to 1000.
  expect([jittered(1000, () => 0), jittered(1000, () => 0.999)]).toEqual([500, 1000])
})
