import { afterEach, expect, test, vi } from 'vitest'
import type { Desktop } from '../desktop/desktop.ts'
import { isQuitting } from '../windows/quitting.ts'
import { createTray } from '../windows/tray.ts'
import { endInOrder } from './quit.ts'
import type { Run } from './run.ts'

afterEach(() => void vi.useRealTimers())

test('quitting takes away first what people see, once, and ends the process when the rest hangs', () => {
  vi.useFakeTimers()
  const done: string[] = []
  const heard: Record<string, Array<() => void>> = {}
  const desktop = {
    facts: { applicationFolder: '/none' },
    on: (event: string, act: () => void) => void (heard[event] ??= []).push(act),
    shortcuts: { dropAll: () => void done.push('shortcuts') },
    tray: () => ({ destroy: () => void done.push('tray') }),
    exit: (code: number) => void done.push(`exit ${code}`),
  }
  createTray(desktop as unknown as Desktop)
  endInOrder({ desktop } as unknown as Run)
  expect(isQuitting()).toBe(false)
  const tell = (event: string) => {
    for (const act of heard[event]!) act()
  }
  tell('before quit')
  tell('before quit')
  expect([isQuitting(), done]).toEqual([true, ['shortcuts', 'tray']])
  vi.advanceTimersByTime(7999)
  expect(done).toHaveLength(2)
  vi.advanceTimersByTime(1)
  expect(done[2]).toBe('exit 0')
})
