// The page of a message box.
import { render } from 'preact'
import type { Box } from '../../../desktop.ts'
import type { PageSide } from '../../../page-side.ts'
import { Drawing, dress, whenThere } from './look.tsx'

const STYLE = `
.box { display: grid; grid-template-columns: auto 1fr; gap: 0 16px; padding: 22px 22px 18px; }
svg { width: 32px; height: 32px; color: var(--now); }
.warning svg { color: var(--warn); }
h1 { margin: 4px 0 0; font-size: 15px; line-height: 1.4; overflow-wrap: anywhere; }
p { margin: 8px 0 0; color: var(--soft); white-space: pre-wrap; overflow-wrap: anywhere; max-height: ${screen.availHeight / 2}px; overflow: auto;
  user-select: text; cursor: text; }
footer { grid-column: 1 / 3; display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 8px; margin-top: 20px; }
`
export async function publishBridge(side: PageSide): Promise<void> {
  const box = (await side.request('box')) as Box
  const answer = (place: number) => void side.request('answer', place)
  addEventListener('keydown', event => event.key === 'Escape' && answer(box.cancel))
  whenThere(body => {
    dress(STYLE)
    render(<MessageBox box={box} answer={answer} />, body)
    body.querySelector<HTMLElement>('.standard')?.focus()
    const tellHeight = () =>
      side.send('height', body.firstElementChild!.getBoundingClientRect().height + outerHeight - innerHeight)
    tellHeight()
    // How high its frame is, the browser may know only once the window has stood for a moment.
    addEventListener('resize', tellHeight)
    setTimeout(() => removeEventListener('resize', tellHeight), 1000)
  })
}

function MessageBox({ box, answer }: { box: Box; answer(place: number): void }) {
  const { kind, text, detail, buttons, cancel, standard } = box
  // The way out stands on the left in each box, whatever order a question lists its buttons in.
  const places = buttons.map((_, place) => place).sort((a, b) => Number(b === cancel) - Number(a === cancel))
  return (
    <div class={`box ${kind}`} role="alertdialog" aria-labelledby="text" aria-describedby="detail">
      <Drawing of={kind} />
      <div>
        <h1 id="text">{foldable(text)}</h1>
        {detail && <p id="detail">{foldable(detail)}</p>}
      </div>
      <footer>
        {places.map(place => (
          <button key={place} type="button" class={place === standard ? 'standard' : ''} onClick={() => answer(place)}>
            {buttons[place]}
          </button>
        ))}
      </footer>
    </div>
  )
}

/** A long path is broken between its folders. */
const foldable = (text: string) => text.split(/(?<=[/\\])/).flatMap(part => [part, <wbr key={part} />])
