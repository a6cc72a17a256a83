import type { Box, Window } from '../../desktop.ts'
import type { Windows } from '../windows.ts'
import { askInWindow } from './own-window.ts'

const WIDTH = 460
const LINE = 20
const AROUND = 120

/** A message box; answers the place of the button. */
export function ask(windows: Windows, box: Box, over?: Window): Promise<number> {
  const lines = [box.text, ...(box.detail ?? '').split('\n')].map(line => Math.ceil((line.length + 1) / 55))
  return askInWindow(
    windows,
    {
      script: 'message-box',
      title: box.title ?? box.text,
      // Near to what the page will ask for once it is drawn.
      size: { width: WIDTH, height: AROUND + LINE * lines.reduce((sum, count) => sum + count, 0) },
      handlers: { box: () => box },
      answer(sent) {
        if (typeof sent !== 'number' || !(sent in box.buttons)) throw new Error('there is no such button')
        return sent
      },
      closed: box.cancel,
    },
    over,
  )
}
