import { expect, test } from 'vitest'
import { shellQuoted, shellWord } from './shell-word.ts'

test.each([
  ['linux', 'plans', 'plans'],
  ['linux', 'a "$(rm)" `b`', '"a \\"\\$(rm)\\" \\`b\\`"'],
  ['linux', "Ann's !quarn $(rm)", "'Ann'\\''s !quarn $(rm)'"],
  ['win32', 'plans', 'plans'],
  ['win32', 'C:\\my plans', "'C:\\my plans'"],
  ['win32', "Ann's $(rm) \u2019; rm", "'Ann''s $(rm) \u2019\u2019; rm'"],
] as const)('on %s the shell takes %s as it stands', (platform, name, word) => {
  expect(shellWord(name, platform)).toBe(word)
})

test('a plain name can have its quotes too', () => {
  expect([shellQuoted('/plans', 'linux'), shellQuoted('/plans', 'win32')]).toEqual(['"/plans"', "'/plans'"])
})
