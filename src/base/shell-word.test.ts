/*
 * Checks how a name is written into a command for a Linux shell and for the Windows shells.
 */
import { expect, test } from 'vitest'
import { shellQuoted, shellWord } from './shell-word.ts'

// In the last row the first two "%" have another after them and are replaced; the third stays.
test.each([
  ['linux', 'plans', 'plans'],
  ['linux', 'a "$(rm)" `b`', '"a \\"\\$(rm)\\" \\`b\\`"'],
  ['linux', "Ann's !quarn $(rm)", "'Ann'\\''s !quarn $(rm)'"],
  ['win32', 'plans', 'plans'],
  ['win32', 'C:\\plans', 'C:\\plans'],
  ['win32', "Ann's plans & C:\\x", `"Ann's plans & C:\\x"`],
  ['win32', '$(rm) `b` \u201d; rm', '"`$(rm) ``b`` `\u201d; rm"'],
  ['win32', '100% "%PATH%"', '"100$([char]37) ""$([char]37)PATH%"""'],
] as const)('on %s the shell takes %s as it stands', (platform, name, word) => {
  expect(shellWord(name, platform)).toBe(word)
})

// `shellWord` would leave `/plans` bare.
test('a plain name can have its quotes too', () => {
  expect([shellQuoted('/plans', 'linux'), shellQuoted('/plans', 'win32')]).toEqual(['"/plans"', '"/plans"'])
})
