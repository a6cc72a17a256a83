import { expect, test } from 'vitest'
import { changeTags, type TagChange, type Tagged } from './change-tags.ts'

const NOW = 1_000_000_000_000
const NOTHING: Tagged = { tags: [], parented: [] }
const ASKED: TagChange = { add: [], remove: [], set: [], parents: [], anyParent: false, clear: false }

function after(changes: Partial<TagChange>[], from = NOTHING): Tagged {
  return changes.reduce((tagged, change) => changeTags(tagged, { ...ASKED, ...change }, NOW).tagged, from)
}

test('words stand plainly, and inside the group of exactly their parents', () => {
  const tagged = after([{ add: ['draft'] }, { add: ['draft', 'art'], parents: ['sam'], source: 'declared' }])
  expect(tagged).toEqual({
    tags: ['draft'],
    parented: [{ parents: ['sam'], tags: ['draft', 'art'], source: 'declared' }],
  })
  expect(after([{ remove: ['draft'] }], tagged).parented[0]?.tags).toEqual(['draft', 'art'])
})

test('a value set takes the place of the others of its key', () => {
  expect(after([{ add: ['state:open', 'state', 'big'] }, { set: ['state:done'] }]).tags).toEqual([
    'state',
    'big',
    'state:done',
  ])
})

test('what is taken out of a group is kept as past, and putting it on again lifts that', () => {
  const past = after([
    { add: ['art'], parents: ['sam'] },
    { remove: ['art'], anyParent: true },
  ])
  expect(past.parented).toEqual([{ parents: ['sam'], tags: ['art'], expires: NOW, removed: true }])
  expect(after([{ add: ['art'], parents: ['sam'] }], past).parented).toEqual([{ parents: ['sam'], tags: ['art'] }])
})

test('a word that is there only gets the new end, and counts as renewed', () => {
  const lasting = after([{ add: ['busy'], expires: NOW + 1000 }])
  expect(lasting).toEqual({ tags: [], parented: [{ parents: [], tags: ['busy'], expires: NOW + 1000 }] })
  const again = changeTags(lasting, { ...ASKED, add: ['busy'], expires: NOW + 5000 }, NOW)
  expect(again).toMatchObject({ changed: false, renewed: true })
  expect(again.tagged.parented).toEqual([{ parents: [], tags: ['busy'], expires: NOW + 5000 }])
})

test('clearing takes every word off, whatever its parents', () => {
  const cleared = after([{ add: ['a'] }, { add: ['b'], parents: ['p'] }, { clear: true }])
  expect(cleared).toEqual({ tags: [], parented: [{ parents: ['p'], tags: ['b'], expires: NOW, removed: true }] })
})

test('a question changes nothing', () => {
  expect(changeTags({ tags: ['a'], parented: [] }, ASKED, NOW)).toMatchObject({ changed: false, renewed: false })
})

test('very many words on one thing take no time of note', () => {
  const add = Array.from({ length: 20_000 }, (_, at) => `word ${at}`)
  const begun = performance.now()
  const ending = after([
    { add, parents: ['sam'] },
    { add, parents: ['sam'], expires: NOW + 1000 },
  ])
  expect(performance.now() - begun).toBeLessThan(5000)
  expect(ending.parented).toEqual([{ parents: ['sam'], tags: add, expires: NOW + 1000 }])
})
