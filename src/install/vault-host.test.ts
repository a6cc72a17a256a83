/*
 * Checks where data lies on each platform and which host stands in when there is no desktop. The
 * host is remembered on first use, so what one test sets would reach the next unless it is
 * cleared.
 */
import { homedir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { getBaseDataDir } from './base-data-folder.ts'
import { setVaultHost, vaultHost } from './vault-host.ts'

afterEach(() => {
  vi.unstubAllEnvs()
  // With undefined the next `vaultHost()` chooses again.
  setVaultHost(undefined)
})

// An empty `XDG_DATA_HOME` counts as unset.
test.each([
  ['linux', { XDG_DATA_HOME: '/data' }, '/data/velloran'],
  ['linux', { XDG_DATA_HOME: '' }, `${homedir()}/.local/share/velloran`],
  ['darwin', {}, `${homedir()}/Library/Application Support/velloran`],
  ['win32', { APPDATA: 'C:\\Users\\ann\\AppData\\Roaming' }, 'C:\\Users\\ann\\AppData\\Roaming\\velloran'],
] as const)('on %s with %j the data lies in %s', (platform, env, folder) => {
  expect(getBaseDataDir(platform, env)).toBe(folder)
})

test('a process without the desktop keeps its vault data where it is told, and refuses to trash', async () => {
  vi.stubEnv('VELLORAN_USER_DATA', '/elsewhere')
  vi.stubEnv('XDG_DATA_HOME', '/data')
  // `VELLORAN_USER_DATA` moves the vault's data only; the base folder still follows
  // `XDG_DATA_HOME`.
  expect([vaultHost().userDataDir(), getBaseDataDir()]).toEqual(['/elsewhere', join('/data', 'velloran')])
  expect(vaultHost().canQueryEngine()).toBe(false)
  await expect(vaultHost().trash('/work/plans')).rejects.toThrow('Refusing to trash /work/plans: no OS Recycle Bin')

  const own = { userDataDir: () => '/own', trash: async () => {}, canQueryEngine: () => false }
  setVaultHost(own)
  expect(vaultHost()).toBe(own)
})
