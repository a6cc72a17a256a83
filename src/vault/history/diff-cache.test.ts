/*
 * Checks that `pruneDiffs` weighs the files of all subfolders together and removes the oldest by
 * modification time until the limit holds.
 */
import { mkdirSync, readdirSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { pruneDiffs } from './diff-cache.ts'

test('the oldest diffs of all copies make room for new ones', async () => {
  const folder = tempFolder('diffs')
  const made = { 'a/new': 30, 'b/older': 20, 'a/oldest': 10, 'b/newest': 40 }
  for (const [file, at] of Object.entries(made)) {
    mkdirSync(dirname(join(folder, file)), { recursive: true })
    writeFileSync(join(folder, file), 'x'.repeat(10))
    utimesSync(join(folder, file), at, at)
  }
  // The four files weigh 40 bytes: removing the oldest leaves 30, the next 20, which is within 25.
  await pruneDiffs(folder, 25)
  expect(readdirSync(folder, { recursive: true }).sort()).toEqual(['a', 'a/new', 'b', 'b/newest'])
})
