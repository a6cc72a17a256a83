/*
 * Checks how the address of a link leads to a project's folder, and how a link is picked from the
 * words of a start. A projects file written into a temporary data folder is what each address is
 * resolved against.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { deepLinkFromArgv, resolveDeepLink } from './deep-links.ts'

const ID = 'AB'.repeat(16)

test('a link finds the project on this machine that it names', () => {
  const data = tempFolder('links')
  vi.stubEnv('VELLORAN_USER_DATA', data)
  mkdirSync(join(data, 'vault'))
  const projects = [
    { path: '/a', name: 'My-App' },
    { path: '/b', name: 'notes', repoId: ID },
    { path: '/c', name: 'Grüße' },
    { path: '/d', name: 'plans-abc123' },
  ]
  writeFileSync(join(data, 'vault', 'projects.json'), JSON.stringify({ version: 8, projects }))
  // An id that matches outranks the name, so `my-app` with the id of `notes` gives `/b`; the
  // unknown id `00` falls back to the name and gives `/a`. `%zz` cannot be decoded and gives null
  // instead of throwing.
  const found = [
    'velloran://project/my-app',
    'velloran://project/my-app-a1b2c3d4e5f6',
    `velloran://project/my-app?id=${ID.toLowerCase()}`,
    'velloran://project/my-app?id=00',
    'velloran://project/gr%C3%BC%C3%9Fe/more',
    'velloran://project/plans-abc123',
    'velloran://project/%zz',
    'velloran://team/my-app',
    'https://project/my-app',
    'my-app',
  ].map(resolveDeepLink)
  expect(found).toEqual(['/a', '/a', '/b', '/a', '/c', '/d', null, null, null, null])
})

test('the first link of ours among the words of a start counts', () => {
  expect(deepLinkFromArgv(['velloran', 'x://y', 'velloran://project/a', 'velloran://b'])).toBe('velloran://project/a')
  expect(deepLinkFromArgv(['--hidden'])).toBeNull()
})
