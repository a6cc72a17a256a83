/*
 * Checks that a cached token is offered only to the account it was kept for, and that a dropped
 * one stays dropped even if the shared file still holds it. Calling `resetForTests` empties the
 * memory, so the next lookup has to go to the file.
 */
import { mkdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { become, newPerson } from '../../../test/support/person.ts'
import { dropTokens, keepMinted, keptToken, resetForTests } from './token-cache.ts'

test('a token that is kept for one account is none for another, neither in memory nor in the file', () => {
  const person = newPerson('Ann')
  become(person)
  const asked = () => [keptToken('project', 'ann'), keptToken('project', 'ben')]
  keepMinted('project', { jwt: 'hers', expiresAt: Date.now() + 3_600_000 }, 'ann')
  expect(asked()).toEqual(['hers', null])
  expect(statSync(join(person.userData, 'vault-tokens.json')).mode & 0o777).toBe(0o600)
  resetForTests()
  expect(asked().reverse()).toEqual([null, 'hers'])
})

test('a stale token is not used again where the file that holds it cannot be changed', () => {
  const person = newPerson('Ben')
  become(person)
  keepMinted('project', { jwt: 'stale', expiresAt: Date.now() + 3_600_000 }, 'ben')
  // Stands where the file's new content would be written.
  mkdirSync(join(person.userData, `vault-tokens.json.${process.pid}.tmp`))
  resetForTests()
  // This lookup also copies the token back into memory, so the drop below has to defeat both
  // copies.
  expect(keptToken('project', 'ben')).toBe('stale')
  dropTokens(['project'])
  expect(keptToken('project', 'ben')).toBeNull()
})
