/*
 * Checks that one page's questions are shown in turn and another page's beside them, with a fake
 * desktop whose boxes stay open until the test calls their entry in `answers`.
 */
import { expect, test, vi } from 'vitest'
import type { Box, Caller, Desktop } from '../desktop/desktop.ts'
import { pageLeft } from './main-window.ts'
import { windowsOf } from './people.ts'

// The boxes here are answered at once.
vi.stubEnv('VELLORAN_PACE', '0.001')

test('a page that asks again and again has one box open, and none once it is gone', async () => {
  const shown: string[] = []
  const answers: ((button: number) => void)[] = []
  const ask = ({ text }: Box) => {
    shown.push(text)
    return new Promise<number>(answer => answers.push(answer))
  }
  const { agrees } = windowsOf({ ask, windows: () => [], focused: () => undefined } as unknown as Desktop)
  const asks = (page: number, text: string) =>
    agrees({ page: { id: page } } as Caller, { text, detail: '', yes: 'Yes' })
  const asked = ['a', 'b', 'c'].map(text => asks(1, text))
  void asks(2, 'of another page')
  await vi.waitFor(() => expect(shown).toEqual(['a', 'of another page']))
  answers[0]!(1)
  await vi.waitFor(() => expect(shown).toHaveLength(3))
  // The page leaves while 'b' is open and 'c' still waits. `answers[2]` belongs to 'b', whose yes
  // still counts; 'c' becomes a no without being shown.
  pageLeft.tell(1)
  answers[2]!(1)
  expect([await Promise.all(asked), shown]).toEqual([
    [true, true, false],
    ['a', 'of another page', 'b'],
  ])
})
