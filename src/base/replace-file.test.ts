import { closeSync, openSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { replaceFile } from './replace-file.ts'

test('whoever reads a file while it is replaced goes on in the old one', () => {
  const file = join(tempFolder(), 'list.json')
  writeFileSync(file, 'old')
  const reader = openSync(file, 'r')
  replaceFile(file, 'new')
  expect([readFileSync(reader, 'utf8'), readFileSync(file, 'utf8')]).toEqual(['old', 'new'])
  closeSync(reader)
})
