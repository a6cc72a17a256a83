import { expect, test } from 'vitest'
import { become, newPerson } from '../../../test/support/person.ts'
import { keepToken, keptToken, resetForTests } from './token-cache.ts'

test('a token that is kept for one account is none for another, neither in memory nor in the file', () => {
  become(newPerson('Ann'))
  const asked = () => [keptToken('project', 'ann'), keptToken('project', 'ben')]
  keepToken('project', { jwt: 'hers', expiresAt: Date.now() + 3_600_000 }, 'ann')
  expect(asked()).toEqual(['hers', null])
  resetForTests()
  expect(asked().reverse()).toEqual([null, 'hers'])
})
