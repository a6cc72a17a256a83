/*
 * Checks on real files that `restartWhenRebuilt` goes by content, not by the mere writing.
 */
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { folderWith, writeAt } from '../../test/support/folder-with.ts'
import { restartWhenRebuilt } from './restart-when-rebuilt.ts'

test('it starts again after a build that changed it, and not after one that came to the same', async () => {
  const main = 'dist/velloran/program/main.js'
  const folder = folderWith('checkout', { [main]: 'one', 'dist/page-scripts/page.js': 'one' })
  const restart = vi.fn()
  restartWhenRebuilt(folder, restart, 50)
  // Touches the file but leaves its text the same.
  writeAt(join(folder, main), 'one')
  // Four times the 50 ms given above, so the comparison had its chance to run.
  await wait(200)
  expect(restart).not.toHaveBeenCalled()
  writeAt(join(folder, main), 'two')
  await vi.waitFor(() => expect(restart).toHaveBeenCalledOnce())
})
