/*
 * Checks that `rows` hands back the same array off a terminal, and shortens both rows and list on
 * one.
 */
import { expect, test, vi } from 'vitest'
import { rows } from './cut-long-lists.ts'

test('a terminal gets the newest rows, cut to its width, and another program all of them', () => {
  const lines = Array.from({ length: 1000 }, (_, at) => `${at} ${'x'.repeat(50)}`)
  expect(rows(lines)).toBe(lines)
  vi.stubGlobal('process', { argv: ['node', 'tool', 'runs'], stdout: { isTTY: true, columns: 20 } })
  const shown = rows(lines)
  // Width 20 leaves 19 characters and the ellipsis; 200 rows and the note make 201.
  expect([shown[0], shown.length, shown.at(-1)]).toEqual([
    `0 ${'x'.repeat(17)}…`,
    201,
    '800 more: `quarn runs | more` shows all',
  ])
  expect(rows(lines, 'last').at(-1)).toMatch(/^999 x/)
  vi.unstubAllGlobals()
})
