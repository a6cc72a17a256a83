/*
 * Tests `endInOrder` in two ways. The first test hands it a made-up desktop that records what is
 * done, and moves fake time up to the forced exit. The second runs a small program with a real
 * desktop in a process of its own, because there the exit must truly end the process.
 */
import { spawn } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { afterEach, expect, test, vi } from 'vitest'
import { pageScripts } from '../../tasks/page-scripts.mjs'
import { compileModule } from '../../test/support/module-process.ts'
import { newPerson } from '../../test/support/person.ts'
import { ended } from '../../test/support/quarn.ts'
import { tempFolder } from '../../test/support/temp-folder.ts'
import type { Desktop } from '../desktop/desktop.ts'
import { isQuitting } from '../windows/main-window.ts'
import { createTray } from '../windows/tray.ts'
import { endInOrder } from './quit.ts'
import type { Run } from './run.ts'

afterEach(() => void vi.useRealTimers())

test('quitting takes away first what people see, once, and ends the process when the rest hangs', () => {
  vi.useFakeTimers()
  const errors = vi.spyOn(console, 'error').mockImplementation(() => {})
  const done: string[] = []
  const heard: Record<string, Array<() => void>> = {}
  const desktop = {
    facts: { applicationFolder: '/none' },
    // Keeps the listeners by event, so that `tell` below can play the desktop's part and fire them
    // in the order they were added.
    on: (event: string, act: () => void) => void (heard[event] ??= []).push(act),
    shortcuts: {
      dropAll() {
        done.push('shortcuts')
        // Thrown after the step was noted: the error must be logged under the step's name, and the
        // tray, which comes later, must still go.
        throw new Error('the keys are stuck')
      },
    },
    tray: () => ({ destroy: () => void done.push('tray') }),
    exit: (code: number) => void done.push(`exit ${code}`),
  }
  // Without a tray made first, `destroyTray` would have nothing to destroy and 'tray' would never
  // be noted.
  createTray(desktop as unknown as Desktop)
  endInOrder({ desktop } as unknown as Run)
  expect(isQuitting()).toBe(false)
  const tell = (event: string) => {
    for (const act of heard[event]!) act()
  }
  tell('before quit')
  // The second event must change nothing: each step is noted once, and no step runs again.
  tell('before quit')
  expect([isQuitting(), done]).toEqual([true, ['shortcuts', 'tray']])
  expect(errors).toHaveBeenCalledWith('[boot] shortcuts released failed:', new Error('the keys are stuck'))
  // One millisecond short of the 8000 there is still no exit; the next one brings it.
  vi.advanceTimersByTime(7999)
  expect(done).toHaveLength(2)
  vi.advanceTimersByTime(1)
  expect(done[2]).toBe('exit 0')
})

/**
 * The window's `mayClose` refuses for good, so that the ordinary way of quitting can't finish.
 */
const STAYS = `
  import { openDesktop } from './src/desktop/open.ts'
  import { endInOrder } from './src/main/quit.ts'
  const [folder, pageScripts] = process.argv.slice(2)
  const about = { name: 'Application', version: '1', applicationFolder: folder, resourcesFolder: folder }
  const desktop = openDesktop({ ...about, folder, pageScripts, unseen: true })
  desktop.lock(() => {})
  endInOrder({ desktop })
  const window = desktop.openWindow({ bounds: { width: 800, height: 600 }, look: 'main', shown: true, mayClose: () => false })
  await window.page.load('data:text/html,here')
  desktop.quit()`

test('a window that never closes does not keep the process', async () => {
  const folder = tempFolder('quit')
  for (const { path, contents } of await pageScripts(folder, {})) writeFileSync(path, contents)
  const env = { ...process.env, ...newPerson('ann').env, VELLORAN_PACE: '0.1' }
  const { status, err } = await ended(
    spawn(process.execPath, [compileModule(STAYS), tempFolder('data'), folder], { env }),
  )
  expect([status, err]).toEqual([0, expect.stringMatching(/before-quit .*\n(.*\n)*.*quit stalled/)])
  // The forced exit passes by 'will quit', so the steps that hang on that event don't run in this
  // case.
  expect(err).not.toContain('will-quit')
})
