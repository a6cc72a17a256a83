import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../../../test/support/temp-folder.ts'
import { markPending, pendingLanded, pendingRevision } from './accepted-push.ts'

test('a mark that a full disk or a power cut left without its words holds nothing back', async () => {
  const root = tempFolder('accepted')
  mkdirSync(join(root, '.quarn'))
  markPending(root, null)
  expect(await pendingLanded(root)).toBe(false)
  for (const left of ['', '\0'.repeat(79)]) {
    writeFileSync(join(root, '.quarn/velloran-accepted'), left)
    expect([await pendingLanded(root), pendingRevision(root)]).toEqual([true, null])
  }
})
