import { expect, test, vi } from 'vitest'
import type { Clash } from '../bridge.ts'

vi.stubGlobal('location', { hash: '' })
vi.stubGlobal('localStorage', { getItem: () => null })
const { choicesOf, mayKeepAll, versionsTold, whatHappened } = await import('./clash.ts')

const clash = (...deleted: boolean[]): Clash => {
  const [kept, ...others] = deleted.map((isDeleted, at) => ({
    label: ['ann', 'bob', 'cleo'][at]!,
    save: `s${at}`,
    deleted: isDeleted,
    at: isDeleted ? null : `plan~${at}.txt`,
  }))
  return { path: 'plan.txt', kept, versions: others } as unknown as Clash
}

test.each([
  [clash(false, false), 'Bob and Ann changed it', true, 'two versions'],
  [clash(false, true), 'Bob deleted it, Ann changed it', false, 'two versions'],
  [clash(true, false, false), 'Ann deleted it, Cleo and Bob changed it', false, '3 versions'],
])('%#: who did what to a file, and whether all of it can stay', (one, happened, mayStay, versions) => {
  const choices = choicesOf(one)
  expect([whatHappened(choices), mayKeepAll(choices), versionsTold([one])]).toEqual([happened, mayStay, versions])
})
