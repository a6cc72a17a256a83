/*
 * Checks what a switch came to, read from plain lines and from records.
 */
import { expect, test } from 'vitest'
import { switchRun } from './switch-output.ts'

// The name must end where the line does or at a space, so "ideas" does not pass for "idea".
test.each([
  ['Switched to branch idea (3 files)', true],
  ['Switched to branch ideas', false],
  ['{"tagName":"branchSwitchEnd","data":{}}', true],
])('after "%s" a copy is on the branch idea: %s', (out, switched) => {
  expect(switchRun({ ok: true, out }, 'idea').switched).toBe(switched)
})

test('all files in the way of a switch are named as people call them', () => {
  const files = ['a "new" plan.txt', 'b.txt']
  // JSON.stringify escapes the quotes in the first name, so it comes back unchanged only from a
  // parsed record.
  const said = files.map(file => ({
    tagName: 'log',
    data: { level: 'error', message: `File has local changes: ${file}` },
  }))
  expect(switchRun({ ok: false, out: said.map(line => JSON.stringify(line)).join('\n') }, 'idea').edits).toEqual(files)
})
