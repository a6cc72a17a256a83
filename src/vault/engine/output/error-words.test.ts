/*
 * Checks how engine output and failed file operations become one sentence for a person: held files
 * are gathered by name, a refusal is cut to its most telling line, and a system error gives a path
 * inside the copy.
 */
import { expect, test } from 'vitest'
import { heldOpenHere, heldOpenWords, refusalLineOf } from './error-words.ts'

const held = (name: string) => `[Error] ${name} is held open by another program: close it and sync again`

// The doubled b counts once, so four names remain: three are written out and d becomes "1 more".
test.each([
  [[held('a')], held('a').slice('[Error] '.length)],
  [
    ['a', 'b', 'b', 'c', 'd'].map(held),
    'a, b, c and 1 more are held open by another program: close them and sync again',
  ],
  [["x.bin can't be read (denied): nothing was changed"], "x.bin can't be read (denied): nothing was changed"],
  [['all is well'], undefined],
])('%j reads %j', (lines, words) => {
  expect(heldOpenWords(lines.join('\n'))).toBe(words)
})

test.each([
  ['{"tagName":"x"}\nat main.rs:12\nat kelm-core::run', 'the reset did not finish'],
  ['first\nlast said\n{"a":1}\n', 'the reset did not finish: last said'],
  ['[Error] one\n[Error] two\nmore', 'two'],
])('a refusal is told in one line', (out, line) => {
  expect(refusalLineOf(out, 'the reset')).toBe(line)
})

// EPERM counts only for a rename on win32. The dest is named first, unless it lies under .quarn,
// as in the second row, where the path is named instead.
test.each([
  [
    'linux',
    { code: 'EBUSY', path: '/copy/.quarn/velloran-tmp/x', dest: '/copy/docs/a.txt' },
    'docs/a.txt is held open',
  ],
  [
    'win32',
    { code: 'EPERM', syscall: 'rename', path: '/copy/a.txt', dest: '/copy/.quarn/aside/a.txt' },
    'a.txt is held',
  ],
  ['linux', { code: 'EPERM', syscall: 'rename', path: '/copy/a.txt', dest: '/copy/b.txt' }, undefined],
] as const)('on %s %j says that %s', (platform, error, words) => {
  const said = heldOpenHere('/copy', Object.assign(new Error('not allowed'), error), platform)
  expect(said).toEqual(words && expect.stringContaining(words))
})
