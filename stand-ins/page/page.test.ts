import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import { expect, test } from 'vitest'

const BUILT = join(import.meta.dirname, '../../dist/stand-ins/page/app')

test('the page weighs little, and brings the licences of what it took from others', () => {
  expect(gzipSync(readFileSync(join(BUILT, 'page.js'))).length).toBeLessThan(60_000)
  for (const taken of ['icons', 'text-font', 'mono-font', 'preact', 'preact-signals', 'diff']) {
    expect(readFileSync(join(BUILT, 'licences', taken), 'utf8')).toContain('Copyright')
  }
})
