/*
 * Plays losses of processes to the crash guard and checks when it starts the application again and
 * when safe mode ends. A marker file in the data folder carries safe mode from one guarded run to
 * the next, so a test can play two runs by setting up two guards one after the other.
 */
import { existsSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import type { Desktop } from '../desktop/desktop.ts'
import { guardAgainstCrashes, inGpuSafeMode } from './crash-guard.ts'

let data: string
beforeEach(() => {
  vi.stubEnv('XDG_DATA_HOME', tempFolder('crash'))
  data = join(process.env.XDG_DATA_HOME!, 'velloran')
  mkdirSync(join(data, 'GPUCache'), { recursive: true })
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})

function platform() {
  const done: string[] = []
  let lost = (_lost: { type: string; reason: string; code: number }) => {}
  const desktop = {
    // Keeps the guard's handler, so that `lose` can call it directly.
    on: (_event: string, act: never) => void (lost = act),
    relaunch: () => void done.push('relaunch'),
    exit: (code: number) => void done.push(`exit ${code}`),
  } as unknown as Pick<Desktop, 'on' | 'relaunch' | 'exit'>
  return { desktop, done, lose: (type: string, reason = 'crashed') => lost({ type, reason, code: 1 }) }
}

test('the second loss of the graphics process starts the application again in safe mode, once', () => {
  const { desktop, done, lose } = platform()
  guardAgainstCrashes(desktop, inGpuSafeMode())
  lose('GPU')
  // Neither this nor the next loss counts: one was killed, the other is not the graphics process.
  // The count stays at 1.
  lose('GPU', 'killed')
  lose('Utility')
  expect([done, inGpuSafeMode()]).toEqual([[], false])
  lose('GPU')
  // A third loss must not start the application a second time.
  lose('GPU')
  expect(done).toEqual(['relaunch', 'exit 0'])
  expect([inGpuSafeMode(), existsSync(join(data, 'GPUCache'))]).toEqual([true, false])
})

test.each([
  [0, false],
  [2, true],
])('a run in safe mode with %d losses leaves it on: %s', async (losses, stays) => {
  // This run loses the graphics process twice only to leave the marker for the next.
  const first = platform()
  guardAgainstCrashes(first.desktop, false)
  first.lose('GPU')
  first.lose('GPU')
  const { desktop, done, lose } = platform()
  guardAgainstCrashes(desktop, inGpuSafeMode(), 20)
  for (let i = 0; i < losses; i++) lose('GPU')
  // Waits past the 20 ms after which a run without losses removes the marker.
  await new Promise(end => setTimeout(end, 60))
  expect([inGpuSafeMode(), done]).toEqual([stays, []])
})
