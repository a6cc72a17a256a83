/*
 * Tests how a person's author line is made up and recognised. Each test gets its own data folder
 * through the environment, and `keep` writes the login files there that the code reads anew at
 * every call.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { AUTHOR_DOMAIN } from '../base/author-line.ts'
import { commitIdentity, identityIds, isMineAuthor, myAddresses, myIdentityIds } from './author.ts'

let data: string

beforeEach(() => {
  const home = tempFolder()
  data = join(home, 'velloran')
  mkdirSync(data)
  vi.stubEnv('XDG_DATA_HOME', home)
  // Empty counts as unset, so a value from the outer environment can't hide the login.
  vi.stubEnv('VELLORAN_SAVE_AS', '')
})
afterEach(() => void vi.unstubAllEnvs())

const keep = (name: string, value: unknown) => writeFileSync(join(data, name), JSON.stringify(value))

// An address is kept only when it holds an account of the author domain. Otherwise it is cut away,
// and `someone` stands in for an empty name.
test.each([
  [`Ann\nLee <ab12@${AUTHOR_DOMAIN}>`, `Ann Lee <ab12@${AUTHOR_DOMAIN}>`],
  ['Ann Lee <ann@example.com>', 'Ann Lee'],
  [`<ab12@${AUTHOR_DOMAIN}>`, `someone <ab12@${AUTHOR_DOMAIN}>`],
  ['<a@b.c>', 'someone'],
])('saving as %j is signed %j', (given, line) => {
  vi.stubEnv('VELLORAN_SAVE_AS', given)
  expect(commitIdentity()).toBe(line)
})

test('a signed-in person signs with the name and account of the login', () => {
  expect(commitIdentity()).toBe('someone')
  keep('cli-token.json', { email: 'Ann@Example.com', userId: 'u_1' })
  // The empty login is passed over, the addresses match regardless of case, and `serverName` wins
  // over `name`.
  keep('cli-logins.json', { logins: { a: null, b: { email: 'ann@example.com', serverName: '<Ann> Lee', name: 'x' } } })
  expect(commitIdentity()).toBe(`Ann Lee <u_1@${AUTHOR_DOMAIN}>`)
  expect(myAddresses()).toEqual(['ann@example.com'])
  expect(myIdentityIds()).toEqual([...identityIds(commitIdentity()), ...identityIds('<ann@example.com>')])
  // Spaces aren't allowed in an account id, so the name stands alone.
  keep('cli-token.json', { name: 'Own Name', userId: 'not an id' })
  expect(commitIdentity()).toBe('Own Name')
})

// Two addresses decide before any name does, so two people called Ann stay apart. Where one side
// has no address, the name is enough.
test.each([
  ['', 'ann', [], true],
  ['bob', '', [], false],
  ['Bob <x@h>', 'ann <y@h>', ['X@h'], true],
  ['Ann <x@h>', 'Ann <y@h>', [], false],
  ['Ann <x@h>', 'ann', [], true],
  ['bob', 'ann', [], false],
])('the author %j is mine for %j with %j: %s', (author, me, addresses, mine) => {
  expect(isMineAuthor(author, me, addresses)).toBe(mine)
})
