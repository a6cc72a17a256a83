import { expect, test } from 'vitest'
import { fitted, padded, terminalWidth } from './terminal-width.ts'

test.each([
  ['plans', 5],
  ['海岸ガイド', 10],
  ['ｶﾞｲﾄﾞ', 5],
  ['한글'.normalize('NFD'), 4],
  ['Café'.normalize('NFD'), 4],
  ['دليل', 4],
  ['🗺 map', 5],
  ['🌊 sea', 6],
])('%j takes %i columns of a terminal', (text, columns) => {
  expect(terminalWidth(text)).toBe(columns)
  expect(padded(text, 12)).toHaveLength(text.length + 12 - columns)
})

test('a line of wide letters is cut before it runs into the next one', () => {
  expect(fitted('海岸ガイド', 10)).toBe('海岸ガイド')
  expect(fitted('海岸ガイド.txt', 10)).toBe('海岸ガイ…')
})
