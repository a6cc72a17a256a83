import { expect, test } from 'vitest'
import { lineCutter } from './line-cutter.ts'

test('lines come whole however the bytes are cut, and a lone carriage return stays inside its line', () => {
  const bytes = Buffer.from('één\r\n 10%\r 20%\n\nlast')
  for (const size of [1, 3, 100]) {
    const lines: string[] = []
    const cutter = lineCutter(line => lines.push(line))
    for (let at = 0; at < bytes.length; at += size) cutter.push(bytes.subarray(at, at + size))
    cutter.end()
    expect(lines).toEqual(['één', ' 10%\r 20%', '', 'last'])
  }
})
