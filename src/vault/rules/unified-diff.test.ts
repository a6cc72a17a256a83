/*
 * Checks unifiedDiff against exact text, by applying its patches with the `diff` library to get
 * the new text back, and by counting hunks.
 */
import { applyPatch } from 'diff'
import { expect, test } from 'vitest'
import { unifiedDiff } from './unified-diff.ts'

const names = { from: 'a.txt', to: 'b.txt' }
const lines = (count: number) => Array.from({ length: count }, (_, index) => `${index + 1}\n`)

test('a change is written with its context and a missing line end is said', async () => {
  expect(await unifiedDiff('1\n2\n3\n', '1\ntwo\n3', names)).toEqual({
    text: '--- a.txt\n+++ b.txt\n@@ -1,3 +1,3 @@\n 1\n-2\n-3\n+two\n+3\n\\ No newline at end of file\n',
    added: 2,
    removed: 2,
  })
  // A side without lines in the hunk starts at the line before it, here 0, not 1.
  expect((await unifiedDiff('', 'x\n', names))?.text).toContain('@@ -0,0 +1,1 @@\n+x\n')
  expect(await unifiedDiff('x\n', 'x\n', names)).toEqual({ text: '', added: 0, removed: 0 })
})

test('a change is found wherever it stands, with the lines around it', async () => {
  // Blank and repeated rows give the same line several possible partners, and let the common
  // beginning and end run into the change.
  const rows = Array.from({ length: 30 }, (_, at) => (at % 3 === 0 ? '\n' : `${at % 2}\n`))
  for (let at = 0; at < rows.length; at++)
    for (const now of [rows.toSpliced(at, 1), rows.toSpliced(at, 0, rows[at]!), rows.with(at, 'x'), rows.slice(at)]) {
      const { text = '' } = (await unifiedDiff(rows.join(''), now.join(''), names)) ?? {}
      expect(applyPatch(rows.join(''), text)).toBe(now.join(''))
    }
})

// With a context of 3, the first change's range ends at entry 8 of the diff. Six lines between
// make the second start at 8, so they join; seven make it 9.
test.each([
  [6, 1],
  [7, 2],
])('two changes with %i lines between them make %i hunk(s)', async (between, hunks) => {
  const old = lines(between + 10)
  const changed = old.with(3, 'x\n').with(3 + between + 1, 'y\n')
  expect((await unifiedDiff(old.join(''), changed.join(''), names))?.text.match(/^@@/gm)).toHaveLength(hunks)
})
