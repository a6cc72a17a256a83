/*
 * Runs the look for a vault's host against a real HTTP server on the loopback address. Before each
 * test the server gets a free port, and both the environment and a temporary copy's configuration
 * name it. Taking away its request listener makes it silent: it accepts connections but never
 * answers. Tests of how long an outcome is kept fake only Date, so the clock can jump while
 * sockets and timers run for real. Remembered looks are module state and are cleared after each
 * test.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { resetForTests as forgetOrigins } from '../cloud/origins.ts'
import {
  briefly,
  endProbes,
  resetForTests,
  unreachableWhy,
  vaultAnswersSoon,
  vaultReachable,
} from './wait-for-cloud.ts'

let server: Server
let asked: string[]
let root: string

beforeEach(async () => {
  asked = []
  server = createServer((request, answer) => {
    asked.push(`${request.method} ${request.url}`)
    // An error status on purpose: fetch resolves for it too, so it still counts as an answer.
    answer.writeHead(503).end()
  })
  await new Promise<void>(listening => server.listen(0, '127.0.0.1', listening))
  const vault = `velloran://127.0.0.1:${(server.address() as AddressInfo).port}`
  useVault(vault)
  root = copyOf(vault)
})

afterEach(async () => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
  resetForTests()
  await new Promise(closed => server.close(closed))
})

function useVault(address: string): void {
  vi.stubEnv('VELLORAN_VAULT_URL', address)
  forgetOrigins()
}

function copyOf(remote: string): string {
  const folder = tempFolder('copy')
  mkdirSync(join(folder, '.quarn'))
  writeFileSync(join(folder, '.quarn', 'config.toml'), `remote_url = "${remote}/"\n`)
  return folder
}

test('any answer of the host is a sign of life, and it holds for 10 s', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  expect(await vaultReachable(root)).toBe(true)
  vi.setSystemTime(Date.now() + 9999)
  await vaultReachable(root)
  expect(asked).toEqual(['HEAD /'])
  vi.setSystemTime(Date.now() + 1)
  await vaultReachable(root)
  expect(asked).toHaveLength(2)
  expect(unreachableWhy(root)).toBeUndefined()
})

test("a copy's configuration has nothing else on this machine asked", async () => {
  useVault('velloran://127.0.0.1:9')
  expect(await vaultReachable(root)).toBe(true)
  expect(asked).toEqual([])
})

test('a host that refuses connections is asked twice, and again after 5 s', async () => {
  const { port } = server.address() as AddressInfo
  await new Promise(closed => server.close(closed))
  vi.useFakeTimers({ toFake: ['Date'] })
  expect(await vaultReachable(root)).toBe(false)
  expect(unreachableWhy(root)).toMatch(
    new RegExp(`^HEAD http://127\\.0\\.0\\.1:${port}/ failed twice \\(ECONNREFUSED after \\d+ ms\\)$`),
  )
  // The same port again, because outcomes are remembered by host and port. At 4 s the kept failure
  // still answers although the server is back; at 6 s a new look finds it.
  await new Promise<void>(listening => server.listen(port, '127.0.0.1', listening))
  vi.setSystemTime(Date.now() + 4000)
  expect(await vaultReachable(root)).toBe(false)
  vi.setSystemTime(Date.now() + 2000)
  expect(await vaultReachable(root)).toBe(true)
})

test('an address that no run would use counts as reachable, so that the run tells why', async () => {
  expect(await vaultReachable(copyOf('vellorans://elsewhere.example'))).toBe(true)
})

test('a process that ends does not wait for a silent host', async () => {
  server.removeAllListeners('request')
  const start = Date.now()
  const looking = vaultReachable(root)
  setTimeout(endProbes, 50)
  expect(await looking).toBe(false)
  // One try alone may take 5 s, so staying below that shows that the abort cut the look short.
  expect(Date.now() - start).toBeLessThan(5000)
})

test('work that needs no vault waits only a moment for one that was there just now', async () => {
  expect(await vaultAnswersSoon(root)).toBe(true)
  server.removeAllListeners('request')
  const start = Date.now()
  // The remembered success began before this call, so a new look starts, and the 2 s patience runs
  // out first.
  expect(await vaultAnswersSoon(root)).toBe(false)
  expect(Date.now() - start).toBeLessThan(4000)
  // The look still holds a connection open, and the server's close calls back only once its
  // connections have ended.
  endProbes()
})

test('work that needs no vault waits only a moment for a silent one, and no second time', async () => {
  const asked = new Promise<never>(() => {})
  server.removeAllListeners('request')
  const start = Date.now()
  // Both calls share one look, and patience counts from its beginning: the first waits about 2 s,
  // the second has none left. Two full waits would reach the 4 s limit.
  expect([await briefly(root, asked), await briefly(root, asked)]).toEqual([undefined, undefined])
  expect(Date.now() - start).toBeLessThan(4000)
  endProbes()
})
