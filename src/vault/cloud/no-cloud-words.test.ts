import { expect, test } from 'vitest'
import { shellWord } from '../../base/shell-word.ts'
import { deletedLinkWords, notOnItHow, remoteGoneHow } from './no-cloud-words.ts'
import { regionRefusal } from './regions.ts'

test('the ways out name a command each, in one column', () => {
  const inAnHour = Date.now() + 3_600_000
  const lines = remoteGoneHow('notes', inAnHour)
  expect(lines).toHaveLength(4)
  expect(lines[0]).toMatch(/^ {2}bring it back, history intact: {8}quarn restore notes {3}\(until \d{4}-\d\d-\d\d\)$/)
  expect(lines.map(line => line.indexOf('quarn '))).toEqual([40, 40, 40, 40])
  expect([remoteGoneHow('notes', 1), notOnItHow('notes')].map(({ length }) => length)).toEqual([3, 3])
})

test.each([
  ['notes_1.txt-x', 'notes_1.txt-x'],
  ['docs/plan.txt', 'docs/plan.txt'],
  ['my notes', '"my notes"'],
  ['say "hi"', '"say \\"hi\\""'],
  ['$(rm -rf ~)`id`\\', '"\\$(rm -rf ~)\\`id\\`\\\\"'],
])('something named %s in a command to copy', (name, word) => {
  expect(shellWord(name)).toBe(word)
})

test('words of links and regions', () => {
  expect(deletedLinkWords(1)).toBe("that link's project was deleted")
  expect(deletedLinkWords(Date.UTC(2999, 0, 2))).toContain('until 2999-01-02')
  expect(regionRefusal(7)).toMatch(/^"7" is not a region; one of wnam \(North America \(West\)\), .* oc \(Oceania\)$/)
})
