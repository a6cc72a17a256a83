import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { needlessExports } from './check-exports.mjs'
import { layerFaults } from './check-layers.mjs'

let house = ''

afterEach(() => rmSync(house, { recursive: true, force: true }))

function houseWith(files: Record<string, string>): string {
  house = mkdtempSync(join(tmpdir(), 'house-'))
  const table = ['src/base/', 'test/support/', 'src/vault/', 'stand-ins/kelm/'].map(
    folder => `| \`${folder}\` | x | y |`,
  )
  const others = { 'src/base/b.ts': '', 'src/vault/b.ts': '', 'stand-ins/kelm/b.ts': '', 'test/support/b.ts': '' }
  const all = { 'ARCHITECTURE.md': table.join('\n'), ...others, ...files }
  for (const [path, text] of Object.entries(all)) {
    mkdirSync(dirname(join(house, path)), { recursive: true })
    writeFileSync(join(house, path), text)
  }
  return house
}

test.each([
  ['downwards', 'src/vault/a.ts', '../base/b.ts', false],
  ['upwards', 'src/base/a.ts', '../vault/b.ts', true],
  ['from the product into a stand-in', 'src/vault/a.ts', '../../stand-ins/kelm/b.ts', true],
  ['from a stand-in into the product', 'stand-ins/kelm/a.ts', '../../src/vault/b.ts', true],
  ['of test support by the product', 'src/vault/a.ts', '../../test/support/b.ts', true],
  ['upwards by a test', 'src/base/a.test.ts', '../vault/b.ts', false],
  ['of test support by a test', 'src/vault/a.test.ts', '../../test/support/b.ts', false],
  ['of a file that was moved', 'src/vault/a.ts', '../base/gone.ts', true],
])('an import %s', (_, file, target, refused) => {
  const faults = layerFaults(houseWith({ [file]: `import { b } from '${target}'` }))
  expect(faults.length > 0).toBe(refused)
})

test('a folder that the table does not name is refused', () => {
  expect(layerFaults(houseWith({ 'src/elsewhere/a.ts': '' }))).toHaveLength(1)
})

test('an export that no other file imports is refused, however the others are imported', () => {
  const files = {
    'src/base/a.ts': 'export function used() {}\nexport type Named = 1\nexport const needless = 1\n',
    'src/base/all.ts': 'export const one = 1\n',
    'src/vault/b.ts': `import {\n  type Named,\n  used as taken,\n} from '../base/a.ts'\nconst all = import('../base/all.ts')`,
  }
  expect(needlessExports(houseWith(files))).toEqual(['src/base/a.ts: needless'])
})
