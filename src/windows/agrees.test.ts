import { beforeEach, expect, test, vi } from 'vitest'
import type { Box } from '../desktop/desktop.ts'
import { agrees } from './agrees.ts'

// The boxes here are answered at once.
beforeEach(() => void vi.stubEnv('VELLORAN_PACE', '0.001'))

const question = { text: 'Run a.sh?', detail: 'It is a program.', yes: 'Run it' }

test('only the button that says so is a yes: Escape, Return and closing the box are none', async () => {
  const pressing = (press: (box: Box) => number) => agrees({ ask: async box => press(box) }, question)
  expect(await pressing(({ buttons }) => buttons.indexOf('Run it'))).toBe(true)
  for (const no of ['Cancel', 'closed', 'Return'] as const) {
    const press = ({ buttons, cancel, standard }: Box) =>
      ({ Cancel: buttons.indexOf('Cancel'), closed: cancel, Return: standard })[no]
    expect(await pressing(press), no).toBe(false)
  }
  // The system could not show it.
  expect(await pressing(() => -1)).toBe(false)
})

test.each([
  ['line ends', '\n'],
  ['line ends that only a box knows', '\u2028'],
  ['blanks', ' '.repeat(80)],
  ['tabs', '\t'.repeat(10)],
])('nobody is asked about a command that %s push out of sight', async (_, filling) => {
  const asked = (detail: string) =>
    agrees({ ask: async ({ buttons }) => buttons.indexOf('Run it') }, { ...question, detail })
  expect(await asked(`make${filling.repeat(10)}; wipe`)).toBe(true)
  await expect(asked(`make${filling.repeat(50)}; wipe`)).rejects.toThrow('too long to be shown')
})

test('a click that was on its way before the box came is no yes', async () => {
  vi.stubEnv('VELLORAN_PACE', '0.1')
  let shown = 0
  const ask = async ({ buttons }: Box) => {
    shown++
    if (shown > 1) await new Promise(resolve => setTimeout(resolve, 60))
    return buttons.indexOf('Run it')
  }
  expect([await agrees({ ask }, question), shown]).toEqual([true, 2])
})
