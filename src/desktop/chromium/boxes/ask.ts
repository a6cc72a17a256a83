import { pageAddress } from '../../../base/data-address.ts'
import { callsOfPages } from '../../calls.ts'
import type { Bounds, Box, Window } from '../../desktop.ts'
import type { Windows } from '../windows.ts'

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

// Small windows of the layer's own. Their pages are scripts that draw themselves, in the bridge's world of an empty document.
type OwnPage<Answer> = {
  /** The name of its script. */
  script: string
  title: string
  size: { width: number; height: number }
  /** What it can ask, by its own words. */
  handlers: Record<string, (...values: never[]) => unknown>
  /** Makes an answer of what the page sends; throws where it is none. */
  answer(sent: unknown): Answer
  /** What closing the window stands for. */
  closed: Answer
}

/** Shows the page until it answers or somebody closes it. */
export async function askInWindow<Answer>(windows: Windows, page: OwnPage<Answer>, over?: Window): Promise<Answer> {
  const parent = windows.all().find(window => window === over && window.is.shown)
  const bounds = centred(page.size, (await parent?.bounds()) ?? windows.display.workArea)
  return new Promise(resolve => {
    const { channels, ...calls } = callsOfPages(() => {})
    channels.guard(({ main }) => (main ? undefined : 'a frame may not ask'))
    let given = page.closed
    const done = (answer: Answer) => {
      given = answer
      window.act('destroy')
    }
    for (const [name, handler] of Object.entries(page.handlers)) channels.answer(name, (_caller, ...v) => handler(...v))
    channels.answer('answer', (_caller, sent: unknown) => done(page.answer(sent)))
    channels.hear('height', (_caller, height: number) => window.place({ ...bounds, height: Math.ceil(height) }))
    const window = windows.open(
      {
        title: page.title,
        bounds,
        look: 'plain',
        icon: parent?.icon,
        shown: true,
        bridge: page.script,
        changed: what => what === 'closed' && void window.gone?.then(() => resolve(given)),
        rules: { gone: () => done(page.closed) },
      },
      { channels, ...calls },
      parent,
    )
    // Without a page there is nobody to answer.
    window.page.load(documentOf(page.title, windows.colourScheme())).catch(() => done(page.closed))
  })
}

function centred({ width, height }: { width: number; height: number }, place: Bounds): Bounds {
  const x = place.x + Math.max(0, Math.round((place.width - width) / 2))
  const y = place.y + Math.max(0, Math.round((place.height - height) / 3))
  return { x, y, width, height }
}

function documentOf(title: string, colourScheme: string): string {
  const text = title.replace(/[&<]/g, letter => `&#${letter.charCodeAt(0)};`)
  return pageAddress(`<!doctype html><html style="color-scheme:${colourScheme}"><title>${text}</title>`)
}
