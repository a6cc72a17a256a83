/*
 * Checks that a run is classified by its verb and the one word after it, wherever flags stand
 * before them. The same reading decides whether a run counts as a transfer and which folder a
 * clone writes.
 */
import { expect, test } from 'vitest'
import { transferKindOf } from './transfers.ts'
import { cloneDestination, merges, movesFiles, movesHistory, verbIndex, verbOf } from './verbs.ts'

// The value of --identity is skipped along with the flag, which puts commit at 2; --debug takes no
// value, so push stands at 1.
test.each([
  [['--identity', 'me', 'commit'], 2],
  [['--debug', 'push'], 1],
  [['--offline', '--json'], -1],
  [[], -1],
])('the verb of %j stands at %i', (args, at) => {
  expect(verbIndex(args)).toBe(at)
})

// In "branch switch merge" the word after the verb is switch, so the final merge is a mere name
// and nothing is merged.
test.each([
  [['sync'], { history: true, files: true, merging: true }],
  [['--identity', 'me', 'commit', 'sync'], { history: true, files: false, merging: false }],
  [['stage', 'merge', 'branch'], { history: true, files: false, merging: false }],
  [['branch', 'switch', 'merge'], { history: true, files: true, merging: false }],
  [['branch', 'merge', 'topic'], { history: true, files: true, merging: true }],
  [['--json', 'branch', 'list'], { history: false, files: false, merging: false }],
  [['status'], { history: false, files: false, merging: false }],
])('%j is judged by its verb, not by its other words', (args, { history, files, merging }) => {
  const verb = verbOf(args)
  expect([movesHistory(verb), movesFiles(verb), merges(verb)]).toEqual([history, files, merging])
})

// The folder is the second word after clone that does not begin with a dash, so "file", the value
// of --view, comes too late to be taken for it.
test.each([
  [['clone', 'velloran://host/x', 'here', '--view', 'file'], '/work/here'],
  [['--debug', 'clone', 'velloran://host/x', '/there'], '/there'],
  [['clone', 'velloran://host/x'], undefined],
  [['commit', 'clone', 'a', 'b'], undefined],
])('%j clones to %s', (args, folder) => {
  expect(cloneDestination('/work', args)).toBe(folder)
})

test('an online push, sync or clone counts as a transfer', () => {
  const kinds = [['push'], ['--debug', 'sync'], ['branch', 'push', 'x'], ['commit', 'push']]
  // "branch push x" has the verb branch, and "commit push" the verb commit, so neither is a
  // transfer.
  expect(kinds.map(args => transferKindOf(args, false))).toEqual(['upload', 'download', undefined, undefined])
  expect(transferKindOf(['push'], true)).toBeUndefined()
})
