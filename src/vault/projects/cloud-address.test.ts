import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { shareLink } from '../cloud/share-links.ts'
import * as addresses from './cloud-address.ts'
import { getShareInfo } from './cloud-address.ts'
import { loadProjects, saveProjects } from './projects-file.ts'
import * as repoIds from './repo-id.ts'

const { mintSlug, pruneSlugRows, slugFor, takeAddress } = addresses

beforeEach(() => {
  vi.stubEnv('VELLORAN_USER_DATA', tempFolder())
  addresses.resetForTests()
  repoIds.resetForTests()
})

function makeCopy(folder: string, id = 'ab'.repeat(16)): void {
  mkdirSync(join(folder, '.quarn'), { recursive: true })
  writeFileSync(join(folder, '.quarn', 'id'), Buffer.from(`${id}ffff`, 'hex'))
}

test.each([
  ['Ünïcode Plan!', /^n-code-plan-[a-z0-9]{12}$/],
  ['x'.repeat(60), /^x{48}-[a-z0-9]{12}$/],
  ['?!', /^folder-[a-z0-9]{12}$/],
])('a project called %s gets an address of that name', (name, address) => {
  const path = tempFolder()
  const file = loadProjects()
  file.projects.push({ path, name, addedAt: 1 })
  saveProjects(file)
  expect(mintSlug(path)).toMatch(address)
})

test('the address under which a folder becomes a copy is the one recorded for its repository', () => {
  const folder = tempFolder()
  const pending = slugFor(folder)
  expect([slugFor(folder), loadProjects().slugs]).toEqual([pending, undefined])
  makeCopy(folder)
  expect(slugFor(folder)).toBe(pending)
  addresses.resetForTests()
  expect([slugFor(folder), loadProjects().slugs]).toEqual([pending, { ['ab'.repeat(16)]: pending }])
})

test('what another process did to a project counts here too', () => {
  const folder = tempFolder()
  makeCopy(folder)
  const before = slugFor(folder)
  const file = loadProjects()
  file.slugs = { ['ab'.repeat(16)]: 'renamed-there', ['cd'.repeat(16)]: 'published-anew' }
  saveProjects(file)
  expect([slugFor(folder), before]).toEqual(['renamed-there', expect.not.stringContaining('renamed')])
  makeCopy(folder, 'cd'.repeat(16))
  expect(slugFor(folder)).toBe('published-anew')
})

test('an owner may choose another address, also in place of one that came with a link', () => {
  const folder = tempFolder()
  makeCopy(folder)
  const file = loadProjects()
  file.projects.push({ path: folder, name: 'Plans', addedAt: 1, slugFromLink: true })
  file.slugs = { ['ab'.repeat(16)]: 'plans-of-others' }
  saveProjects(file)
  expect(slugFor(folder)).toBe('plans-of-others')
  takeAddress(folder, 'My Plans')
  expect(slugFor(folder)).toMatch(/^my-plans-[a-z0-9]{12}$/)
  expect(loadProjects()).toMatchObject({ slugs: { ['ab'.repeat(16)]: slugFor(folder) }, projects: [{ path: folder }] })
  expect(loadProjects().projects[0]?.slugFromLink).toBeUndefined()
})

test('only the addresses of listed projects stay', () => {
  const folder = tempFolder()
  makeCopy(folder)
  const file = loadProjects()
  file.projects.push(
    { path: folder, name: 'a', addedAt: 1 },
    { path: '/b', name: 'b', addedAt: 1, repoId: 'cd'.repeat(16) },
  )
  file.slugs = { ['ab'.repeat(16)]: 'one', ['cd'.repeat(16)]: 'two', ['ef'.repeat(16)]: 'three' }
  expect(pruneSlugRows(file)).toBe(1)
  expect(Object.values(file.slugs)).toEqual(['one', 'two'])
})

test('the share information names the address and what the record knows of the cloud copy', () => {
  const folder = tempFolder()
  makeCopy(folder)
  writeFileSync(join(folder, '.quarn', 'config.toml'), 'remote_url = "vellorans://vault.velloran.example/"\n')
  const file = loadProjects()
  file.projects.push({
    path: folder,
    name: 'Plans',
    addedAt: 1,
    shareMode: 'snapshot',
    vaultAt: 4,
    home: { region: 'weur' },
  })
  saveProjects(file)
  expect(getShareInfo(folder)).toMatchObject({
    url: `vellorans://vault.velloran.example/${slugFor(folder)}?mode=snapshot`,
    hostedUrl: shareLink(slugFor(folder)),
    vaultAt: 4,
    homeRegion: 'weur',
  })
  expect(getShareInfo(`${folder}/`)).toBeUndefined()
})
