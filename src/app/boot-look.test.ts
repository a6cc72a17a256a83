/*
 * Checks which looks of a page are accepted, and how they are kept between starts. The look is
 * held in memory as well as in `boot-look.json`, so a test that wants the file read must first
 * forget the one in memory.
 */
import { mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { bootPaint, cleanLook, keepBootLook, readBootLook, resetForTests } from './boot-look.ts'

const dark = { theme: 'dark', bg: '#10161a', ink: '#e3eaee' }
let file: string
beforeEach(() => {
  vi.stubEnv('XDG_DATA_HOME', tempFolder('look'))
  mkdirSync(join(process.env.XDG_DATA_HOME!, 'velloran'))
  file = join(process.env.XDG_DATA_HOME!, 'velloran', 'boot-look.json')
  resetForTests()
})

// A colour must match a pattern from its first character to its last, so `#fff` with more style
// behind it is refused. Spaces around it are trimmed first.
test.each([
  [' rgb(10, 20, 30) ', true],
  ['rgba(10%,20%,30%,0.5)', true],
  ['color(srgb 0.1 0.2 0.3 / 0.5)', true],
  ['#ABC', true],
  ['hsl(10, 20%, 30%)', false],
  ['white', false],
  ['#fff; background: url(https://elsewhere.example)', false],
])('%s is a colour: %s', (bg, is) => {
  expect(cleanLook({ ...dark, bg })).toEqual(is ? { ...dark, bg: bg.trim() } : null)
})

test('what is no part of a look is left out, and a look without a theme is none', () => {
  expect(cleanLook({ monoLook: 'plain', more: 1, graphiteWhiteBody: 'yes', ...dark })).toEqual({
    ...dark,
    monoLook: 'plain',
  })
  expect(cleanLook({ ...dark, theme: 'Dark' })).toBe(null)
  expect(cleanLook(null)).toBe(null)
})

test('the same look twice is written once, and is there at the next start', () => {
  keepBootLook(dark)
  // The inode shows whether the file was replaced. The second look has its fields in another
  // order, but `cleanLook` puts them in a fixed one, so both give the same JSON.
  const { ino } = statSync(file)
  keepBootLook({ ink: dark.ink, bg: dark.bg, theme: dark.theme })
  expect(statSync(file).ino).toBe(ino)
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual(dark)
  resetForTests()
  expect([readBootLook(), bootPaint()]).toEqual([dark, { bg: dark.bg, ink: dark.ink }])
})

test('a file that is no look gives the usual colours', () => {
  writeFileSync(file, '{"theme":')
  expect([readBootLook(), bootPaint().bg]).toEqual([null, '#E9EEF2'])
})
