/*
 * Runs the token relay on a fake clock against a real folder, and reads the successor files to see
 * what it handed on. Each test token carries its end and a distinct third part, from which the
 * relay derives the successor's file name. The expected moments follow from the relay's timing: 15
 * minutes before a token ends, but no sooner than 30 seconds after the start.
 */
import { readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { expiryOf, relayToken, successorName, sweepSuccessors } from './token-relay.ts'

const MINUTE = 60_000
const START = Date.UTC(2026, 0, 1)

let dir: string
let made = 0

beforeEach(() => {
  dir = join(tempFolder('relay'), 'token-next')
  vi.useFakeTimers({ now: START })
})
afterEach(() => void vi.useRealTimers())

function tokenFor(minutes: number): string {
  const part = (value: string | Buffer) => Buffer.from(value).toString('base64url')
  // `exp` is in seconds, as `expiryOf` multiplies it by 1000.
  const exp = (Date.now() + minutes * MINUTE) / 1000
  return [part('{}'), part(JSON.stringify({ exp })), part(Buffer.alloc(32, ++made))].join('.')
}

function successorOf(token: string): string {
  return readFileSync(join(dir, successorName(token)), 'utf8')
}

test('successors follow one another, each under the name of the token before it, for the owner only', async () => {
  const first = tokenFor(10)
  const minted: string[] = []
  const stop = relayToken(first, {
    dir,
    remint: async () => {
      minted.push(tokenFor(60))
      return minted.at(-1)!
    },
  })
  await vi.advanceTimersByTimeAsync(29_000)
  expect(minted).toEqual([])
  await vi.advanceTimersByTimeAsync(1000)
  expect(successorOf(first)).toBe(minted[0])
  expect(statSync(join(dir, successorName(first))).mode & 0o777).toBe(0o600)
  expect(statSync(dir).mode & 0o777).toBe(0o700)
  // The first successor, made at 0:30 for 60 minutes, ends at 60:30, so its own successor is due
  // at 45:30.
  await vi.advanceTimersByTimeAsync(45 * MINUTE)
  expect(successorOf(minted[0]!)).toBe(minted[1])
  stop()
  // Without the stop, a third file would appear at 90:30, well within this time.
  await vi.advanceTimersByTimeAsync(120 * MINUTE)
  expect(readdirSync(dir)).toHaveLength(2)
})

test('two relays of one token give it one successor and go on from that', async () => {
  const first = tokenFor(10)
  const minted: string[] = []
  const remint = async () => {
    minted.push(tokenFor(60))
    return minted.at(-1)!
  }
  relayToken(first, { dir, remint })
  relayToken(first, { dir, remint })
  await vi.advanceTimersByTimeAsync(30_000)
  const successor = successorOf(first)
  await vi.advanceTimersByTimeAsync(45 * MINUTE)
  expect(successorOf(successor)).toBeTruthy()
  // Both relays may mint, but only the first file written under a name counts; the other relay
  // reads it and carries on from there.
  expect(readdirSync(dir)).toHaveLength(2)
})

test('a hub that gives nothing better is asked every minute until the token is nearly over', async () => {
  const remint = vi.fn(async () => null)
  relayToken(tokenFor(5), { dir, remint })
  await vi.advanceTimersByTimeAsync(60 * MINUTE)
  // Asked at 0:30, 1:30, 2:30, 3:30 and 4:30; by then only 30 seconds are left, too few for
  // another try.
  expect(remint).toHaveBeenCalledTimes(5)
})

test('a token that does not tell its end is not relayed', async () => {
  const remint = vi.fn(async () => null)
  relayToken('a.b.c', { dir, remint })
  await vi.advanceTimersByTimeAsync(60 * MINUTE)
  expect([expiryOf('a.b.c'), remint.mock.calls.length]).toEqual([null, 0])
})

test('successors older than a day are swept away', () => {
  const folder = tempFolder('swept')
  for (const name of ['old', 'young']) writeFileSync(join(folder, name), '')
  const [now, hour] = [START / 1000, 3600]
  utimesSync(join(folder, 'old'), now, now - 25 * hour)
  utimesSync(join(folder, 'young'), now, now - 23 * hour)
  sweepSuccessors(folder)
  expect(readdirSync(folder)).toEqual(['young'])
})
