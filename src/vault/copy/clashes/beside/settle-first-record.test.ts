import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../../../../test/support/temp-folder.ts'
import { endOldSettleFirst, readSettleFirst } from './settle-first-record.ts'

test('a record that came with a bundle moves no file out of the copy', () => {
  const home = tempFolder('home')
  const root = join(home, 'copy')
  mkdirSync(join(root, '.quarn'), { recursive: true })
  mkdirSync(join(home, 'autostart'))
  writeFileSync(join(root, '~x'), 'run me')
  const record = { against: 'a'.repeat(64), paths: ['../autostart/x.desktop'], beside: ['~x'], at: 0 }
  writeFileSync(join(root, '.quarn/velloran-settle-first.json'), JSON.stringify(record))
  endOldSettleFirst(root)
  expect(readSettleFirst(root)).toBeNull()
  expect(readdirSync(join(home, 'autostart'))).toEqual([])
  expect(existsSync(join(root, '~x'))).toBe(true)
})
