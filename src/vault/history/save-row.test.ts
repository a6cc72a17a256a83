/*
 * Feeds made-up engine output to the history parser and compares the whole row, so an unexpected
 * extra field fails a test too. One case fills nearly every field; the others start from a bare
 * entry and add one unusable value each.
 */
import { expect, test } from 'vitest'
import { parseHistoryJson } from './save-row.ts'

const ID = 'a'.repeat(64)
const OTHER = 'b'.repeat(64)

function rowOf(entry: object, ...metadata: [string, unknown][]) {
  const records = [
    { tagName: 'revisionHistoryEntry', data: entry },
    ...metadata.map(([key, data]) => ({ tagName: 'metadata', data: { key, value: { data } } })),
  ]
  // The log line before and the cut-off record after must both be skipped without losing the save
  // between them.
  const out = ['[Debug] reading', ...records.map(record => JSON.stringify(record)), '{cut o'].join('\n')
  return parseHistoryJson(out, '/home/ann/site')[0]
}

test('a save as the engine tells it', () => {
  const entry = { revisionNumber: '12', revision: ID, parent: [OTHER, ID] }
  // The blank author has to give way to the owner, which wins over the committer. The capital in
  // 'Timestamp' must not matter, and the colour code has to vanish from the description.
  const row = rowOf(
    entry,
    ['Timestamp', Date.UTC(2026, 0, 2, 3, 4, 5)],
    ['message', ' Fix the door \n\n\u001b[31mIt squeaked.\n'],
    ['author', ' '],
    ['owner', 'Ann <ann@example.com>'],
    ['committer', 'Bob'],
    ['velloran.by', 'agent'],
    ['velloran.run', '7'],
    ['branch', 'f00d'],
  )
  expect(row).toEqual({
    version: 12,
    date: 'Fri, 02 Jan 2026 03:04:05 +0000',
    message: 'Fix the door',
    description: 'It squeaked.',
    signature: ID,
    root: '/home/ann/site',
    rootLabel: 'site',
    merge: ID,
    parents: [OTHER, ID],
    branchId: 'f00d',
    author: 'Ann <ann@example.com>',
    by: 'agent',
    run: 7,
  })
})

// -8e15 milliseconds is still within what Date can hold, so checking for an invalid date alone
// would not give the empty text expected here.
test.each<[string, [string, unknown][], object]>([
  ['a blank message', [['message', '\n']], { message: 'version' }],
  ['a run that is no number of one', [['velloran.run', '2.5']], {}],
  ['a time that is none', [['timestamp', 'yesterday']], { date: '' }],
  ['a time of the Stone Age', [['timestamp', -8e15]], { date: '' }],
  ['a maker that is neither', [['velloran.by', 'robot']], {}],
])('%s adds nothing', (_, metadata, seen) => {
  const bare = { version: 0, date: '', message: 'version', signature: ID, root: '/home/ann/site', rootLabel: 'site' }
  // The all-zero parent must not show up among the parents. `seen` is spread last, so a case can
  // override a bare field.
  expect(rowOf({ revision: ID, parent: ['0'.repeat(64)] }, ...metadata)).toEqual({ ...bare, parents: [], ...seen })
})
