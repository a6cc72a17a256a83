/*
 * Publishes the bridge on a made-up page side and checks what pages get and what their calls send.
 * `opened` records messages in `said`, answers from a fixed list and hands back `push`, which
 * plays the part of the main process. Answers to requests arrive as promises, so the tests that
 * push wait a turn first.
 */
import { expect, test } from 'vitest'
import type { PageSide } from '../desktop/page-side.ts'
import { publishBridge } from './page.ts'

// biome-ignore lint/suspicious/noExplicitAny: as pages see it, without types
type Api = Record<string, any>
/**
 * The channel first, then the values sent with it.
 */
type Said = [string, ...unknown[]]

/** A page's side that keeps what was sent and answers from `answers`. */
function opened({ address = 'app://local/app/', answers = {} as Record<string, unknown> } = {}) {
  const said: Said[] = []
  const listeners = new Map<string, Set<(...values: never[]) => void>>()
  const published: Record<string, Api> = {}
  const side: PageSide = {
    address,
    platform: 'linux',
    request: async (channel, ...values) => {
      said.push([channel, ...values])
      return answers[channel]
    },
    send: (channel, ...values) => void said.push([channel, ...values]),
    ask: channel => {
      said.push([channel])
      return answers[channel]
    },
    listen(channel, listener) {
      const set = listeners.get(channel) ?? new Set()
      listeners.set(channel, set.add(listener))
      // Takes the listener out of the same set that `push` goes through, so it hears nothing more.
      return () => void set.delete(listener)
    },
    pathOf: () => {
      throw new Error('no such file')
    },
    publish: (name, api) => void (published[name] = api as never),
  }
  publishBridge(side)
  // Publishing at an ordinary address sends one message of its own, which is dropped so that
  // `said` begins with the test's calls.
  if (!address.startsWith('data:')) said.shift()
  const push = (channel: string, ...values: unknown[]) => {
    for (const listener of listeners.get(channel) ?? []) listener(...(values as never[]))
  }
  return { api: published.velloranAPI!, window: published.electronAPI!, said, push }
}

test('has every member that pages know', () => {
  const { api, window } = opened()
  // The counts are exact: whoever adds or removes a member must change the number here too.
  expect(Object.keys(window)).toHaveLength(9)
  expect(Object.keys(api)).toHaveLength(301)
  expect([api.vault, api.mpv, api.updater].map(group => Object.keys(group).length)).toEqual([22, 7, 6])
})

test('the page that says "connecting" waits for nothing', () => {
  const look = { theme: 'dark', bg: '#10161a', ink: '#e3eaee' }
  const answers = { 'boot-look:get': look }
  expect(opened({ answers }).window.bootLook).toEqual(look)
  const connecting = opened({ address: 'data:text/html,connecting', answers })
  expect(connecting.window.bootLook).toBeNull()
  expect(connecting.said).toEqual([])
})

// An argument left out and one given as null differ: `vaultThree` sends null as it is, but `{}` in
// place of nothing. The "yes" that is no boolean goes out as false, and the surplus 'more' is
// dropped.
test.each<[string, unknown[], unknown[]]>([
  ['vaultClaim', ['/p', 't', 'yes'], ['/p', 't', false]],
  ['vaultSaveTags', ['/p', [], [], []], ['/p', [], [], [], []]],
  ['vaultSaveFolder', ['/p'], ['/p', '']],
  ['vaultThree', ['/p', 'a.txt', null], ['/p', 'a.txt', null]],
  ['vaultThree', ['/p', 'a.txt'], ['/p', 'a.txt', {}]],
  ['vaultSyncAt', ['/p', {}, 'more'], ['/p', {}]],
  ['vaultSyncNow', ['/p'], ['/p', undefined]],
  ['openConnector', ['dusk'], [{ theme: 'dusk' }]],
])('%s(%j) sends %j', (name, given, sent) => {
  const { api, said } = opened()
  api[name](...given)
  expect(said.at(-1)?.slice(1)).toEqual(sent)
})

test('a folder watched and left at once is let go of when its number comes', async () => {
  const { api, said, push } = opened({ answers: { 'velloran:watch-dir': 7 } })
  const told: unknown[] = []
  const leave = api.watchDir('/home/ana', (folders: unknown) => told.push(folders))
  // Called before the number 7 has come, so there is nothing yet to unwatch by; that message
  // follows once the answer is in.
  leave()
  await Promise.resolve()
  push('velloran:dir-changed', { id: 7, dirs: ['/home/ana'] })
  expect(told).toEqual([])
  expect(said).toEqual([
    ['velloran:watch-dir', '/home/ana'],
    ['velloran:unwatch-dir', 7],
  ])
})

test('transfers are told as a number, whatever arrives', async () => {
  const { api, push } = opened({ answers: { 'vault:transfers-subscribe': 2 } })
  const told: number[] = []
  api.onVaultTransfers((running: number) => told.push(running))
  // Lets the subscription's answer, 2, be told before the pushes. Neither "abc" nor a missing
  // value is a number, so both are told as 0.
  await Promise.resolve()
  push('vault:transfers', 'abc')
  push('vault:transfers')
  expect(told).toEqual([2, 0, 0])
})
