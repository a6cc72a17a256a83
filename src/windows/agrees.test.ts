import { expect, test } from 'vitest'
import type { Box } from '../desktop/desktop.ts'
import { agrees } from './agrees.ts'

const question = { text: 'Run a.sh?', detail: 'It is a program.', yes: 'Run it' }

test('only the button that says so is a yes: Escape, Return and closing the box are none', async () => {
  const pressing = (press: (box: Box) => number) => agrees({ ask: async box => press(box) }, question)
  expect(await pressing(({ buttons }) => buttons.indexOf('Run it'))).toBe(true)
  for (const no of ['Cancel', 'closed', 'Return'] as const) {
    const press = ({ buttons, cancel, standard }: Box) =>
      ({ Cancel: buttons.indexOf('Cancel'), closed: cancel, Return: standard })[no]
    expect(await pressing(press), no).toBe(false)
  }
})
