import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { whyNotStarted } from './without-window.ts'

test('a start that failed says what a person can change', () => {
  const folder = tempFolder()
  const fault = Object.assign(new Error('ENOENT: mkdir'), { code: 'ENOENT' })
  expect(whyNotStarted(fault, folder)).toBe('ENOENT: mkdir')
  expect(whyNotStarted(fault, join(folder, 'closed'))).toContain('cannot be written to')
  expect(whyNotStarted(Object.assign(new Error('write'), { code: 'ENOSPC' }), folder)).toContain('is full: make room')
})
