import { expect, test, vi } from 'vitest'
import { commitIdentity } from '../../install/author.ts'
import { savesMadeHere } from './saves-made-here.ts'

vi.mock('../history/saves-here.ts', () => ({ savesHeld: async (_: string, ids: string[]) => new Set(ids) }))
test('what another agent of this person saved here is news', async () => {
  const save = { number: 1, message: '', by: commitIdentity(), at: 0 }
  const made = await savesMadeHere('/p', [
    { ...save, signature: 'mine' },
    { ...save, signature: 'other', ai: { session: 's' } },
  ])
  expect([...made]).toEqual(['mine'])
})
