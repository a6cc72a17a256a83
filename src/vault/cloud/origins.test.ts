import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { setDesktopPlatform } from '../../install/desktop-platform.ts'
import {
  type AddressKind,
  addressRefusal,
  apiOrigin,
  authOrigin,
  browserUrlRefusal,
  PRODUCTION,
  resetForTests,
  shareOrigin,
  vaultHttpsBase,
} from './origins.ts'

const APPLICATION = { userDataDir: () => '', trash: async () => {}, resourcesPath: '', isPackaged: true }
const NOT_OURS = "is not one of Velloran's hosts"

beforeEach(resetForTests)
afterEach(() => {
  setDesktopPlatform(undefined)
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
})

test.each<[string, AddressKind, string | null]>([
  ['https://api.velloran.example', 'web', null],
  [' https://API.velloran.example.:8443/any?x#y ', 'web', null],
  ['http://api.velloran.example', 'web', "Velloran's, but over http: this build talks to it only over TLS"],
  ['https://me:secret@api.velloran.example', 'web', 'carries a user name or password'],
  ['https://api.velloran.example.attacker.example', 'web', NOT_OURS],
  ['https://velloran.example@attacker.example/', 'web', 'carries a user name'],
  ['http://[::1]:8080', 'web', null],
  ['http://127.0.0.1:8080', 'web', null],
  ['vellorans://Vault.velloran.example/x', 'vault', null],
  ['https://vault.velloran.example', 'vault', 'only over TLS'],
  ['velloran://vault.velloran.example', 'vault', 'only over TLS'],
  ['velloran://localhost:9', 'vault', null],
  ['http://localhost:9', 'vault', NOT_OURS],
  ['no address', 'web', 'that is not an address'],
])('%s as a %s address', (address, kind, refusal) => {
  if (refusal === null) expect(addressRefusal(address, kind)).toBeNull()
  else expect(addressRefusal(address, kind)).toContain(refusal)
})

test('one variable moves the site, and the API with it, onto this machine', () => {
  vi.stubEnv('VELLORAN_AUTH_ORIGIN', 'http://localhost:4000//')
  expect([authOrigin(), apiOrigin(), shareOrigin()]).toEqual([
    'http://localhost:4000',
    'http://localhost:4000',
    PRODUCTION.share,
  ])
})

test('a packaged application talks to no server on this machine, and says so once', () => {
  setDesktopPlatform(APPLICATION)
  vi.stubEnv('VELLORAN_AUTH_ORIGIN', 'http://localhost:4000')
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  expect([authOrigin(), authOrigin(), apiOrigin()]).toEqual([PRODUCTION.auth, PRODUCTION.auth, PRODUCTION.api])
  expect(warn.mock.calls).toEqual([
    [
      "velloran: ignoring VELLORAN_AUTH_ORIGIN: localhost:4000 is not one of Velloran's hosts: this build talks only to them",
    ],
  ])
})

test('the vault is reached over plain requests at its own place', () => {
  vi.stubEnv('VELLORAN_VAULT_URL', 'velloran://127.0.0.1:5000/')
  expect(vaultHttpsBase()).toBe('http://127.0.0.1:5000')
  vi.stubEnv('VELLORAN_VAULT_URL', 'https://127.0.0.1:5000')
  vi.spyOn(console, 'warn').mockReturnValue()
  resetForTests()
  expect(vaultHttpsBase()).toBe('https://vault.velloran.example')
})

test.each([
  ['mailto:ann@example.com', null],
  ['http://anywhere.example', null],
  ['file:///etc/passwd', 'a file address is not a web page: only http, https and mailto open from here'],
])('opening %s in the browser', (address, refusal) => {
  expect(browserUrlRefusal(address)).toBe(refusal)
})
