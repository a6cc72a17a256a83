/*
 * Reads the built page from disk, so it has to be built before. The gzipped scripts of the start
 * are added up against a limit, and licence files are looked into.
 */
import { readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { gzipSync } from 'node:zlib'
import { expect, test } from 'vitest'

const BUILT = join(import.meta.dirname, '../../dist/stand-ins/page/app')

test('the page weighs little, and brings the licences of what it took from others', () => {
  const weights = [...loadedWith(join(BUILT, 'page.js'))].map(file => gzipSync(readFileSync(file)).length)
  expect(weights.reduce((sum, weight) => sum + weight)).toBeLessThan(72_000)
  for (const taken of ['icons', 'text-font', 'mono-font', 'preact', 'preact-signals', 'diff', 'pdfjs-dist']) {
    expect(readFileSync(join(BUILT, 'licences', taken), 'utf8')).toContain('Copyright')
  }
})

/** A script and all that the browser loads before it starts. */
function loadedWith(file: string, found = new Set<string>()): Set<string> {
  if (found.has(file)) return found
  found.add(file)
  // A quote has to follow the word directly. In `import("./a.js")` a bracket comes between, so
  // parts loaded later weigh nothing here.
  for (const [, part] of readFileSync(file, 'utf8').matchAll(/(?:from|import)"([^"]+\.js)"/g)) {
    loadedWith(join(dirname(file), part!), found)
  }
  return found
}
