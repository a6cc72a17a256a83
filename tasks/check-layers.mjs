// Refuses imports that go upwards in the table of ARCHITECTURE.md.
import { readFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { importsOf, sourceFiles } from './source-files.mjs'

const HOUSE = resolve(dirname(fileURLToPath(import.meta.url)), '..')
const OUTSIDE = /^stand-ins\//
const OUTSIDE_MAY_USE = new Set(['src/base/', 'src/vault/rules/'])
/** The page is made for the bridge, and takes its types from there. */
const PAGE = 'stand-ins/page/'
const PAGE_MAY_USE = 'src/bridge/'
const TEST_FOLDERS = new Set(['test/support/', 'test/'])

/** Every import that the table forbids, as "file imports file: reason". */
export function layerFaults(house = HOUSE) {
  const order = folderOrder(readFileSync(join(house, 'ARCHITECTURE.md'), 'utf8'))
  const faults = []
  for (const file of sourceFiles(house, ['src', 'tool', 'stand-ins', 'test', 'bench'])) {
    const from = folderOf(file, order)
    if (from === undefined) {
      faults.push(`${file}: its folder is not in the table of ARCHITECTURE.md`)
      continue
    }
    for (const { target, isThere } of importsOf(house, file)) {
      if (!isThere && !target.includes('${')) faults.push(`${file} imports ${target}, which is not there`)
      // These start programs and measure them.
      if (file.endsWith('.mjs')) continue
      const to = folderOf(target, order)
      const why = to === undefined ? 'a folder outside the table' : refusal(file, from, to, order)
      if (why) faults.push(`${file} imports ${target}: ${why}`)
    }
  }
  return faults
}

function folderOrder(text) {
  return [...text.matchAll(/^\| `([^`]+\/)` +\|/gm)].map(row => row[1])
}

function folderOf(file, order) {
  return order.filter(folder => file.startsWith(folder)).sort((a, b) => b.length - a.length)[0]
}

function refusal(file, from, to, order) {
  if (from === to) return null
  const test = /\.test\.tsx?$/.test(file) || TEST_FOLDERS.has(from)
  if (to === 'test/support/') return test ? null : 'only tests may use it'
  if (from === PAGE && to === PAGE_MAY_USE) return null
  if (OUTSIDE.test(from) && !OUTSIDE.test(to) && !OUTSIDE_MAY_USE.has(to))
    return 'a stand-in knows nothing of the product'
  if (OUTSIDE.test(to) && !OUTSIDE.test(from))
    return from === 'test/support/' ? null : 'the product never imports a stand-in'
  // A test may start the whole vault: much of what a low module does shows only once the higher ones have joined it.
  return test || order.indexOf(to) < order.indexOf(from) ? null : `${to} lies above ${from}`
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) {
  const faults = layerFaults(process.argv[2] ? resolve(process.argv[2]) : HOUSE)
  for (const fault of faults) console.error(fault)
  process.exitCode = faults.length ? 1 : 0
}
