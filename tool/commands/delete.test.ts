import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writeAt } from '../../test/support/folder-with.ts'
import { atTerminal } from '../../test/support/quarn.ts'

test.runIf(process.platform === 'win32')('on Windows nobody deletes the folder in which they stand', async () => {
  const ann = atTerminal('Ann')
  writeAt(join(ann.home, 'plans', 'a.txt'), '')
  await ann.quarn('init plans')
  expect(await ann.refused('delete --local --yes', 'plans')).toContain('leave the folder first')
  await ann.quarn('delete plans --local --yes')
  expect(existsSync(join(ann.home, 'plans'))).toBe(false)
})
