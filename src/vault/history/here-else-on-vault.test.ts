import { expect, test } from 'vitest'
import { become, newPerson } from '../../../test/support/person.ts'
import { hereElseOnVault } from './here-else-on-vault.ts'

test.each([
  ['[Error] Address not found: 12ab', true],
  ['[Error] no remote configured', true],
  ['[Error] the disk is broken', false],
])('a copy that says "%s" has the vault asked: %s', async (out, isAsked) => {
  become(newPerson('Ann'))
  // One that just came from the vault and is no project yet.
  expect((await hereElseOnVault('/copy', async offline => ({ ok: !offline, out }))).ok).toBe(isAsked)
})
