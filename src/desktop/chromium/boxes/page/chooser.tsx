// The page of the file and folder chooser.
import { render } from 'preact'
import { useLayoutEffect, useRef } from 'preact/hooks'
import type { Choice } from '../../../desktop.ts'
import type { PageSide } from '../../../page-side.ts'
import type { Beginning } from '../choose.ts'
import type { Place } from '../folder-listing.ts'
import { STYLE } from './chooser-style.ts'
import { hint, labelOf } from './chooser-words.ts'
import { type Choosing, useChoosing } from './choosing.ts'
import { Drawing } from './drawing.tsx'
import { FolderList } from './folder-list.tsx'
import { dress, whenThere } from './look.ts'

export async function publishBridge(side: PageSide): Promise<void> {
  const beginning = (await side.request('begin')) as Beginning
  whenThere(body => {
    dress(STYLE)
    render(<Chooser side={side} beginning={beginning} />, body)
    const first = body.querySelector<HTMLElement>(beginning.choice.what === 'save' ? '#name' : '.list')
    if (first instanceof HTMLInputElement) first.select()
    first?.focus()
  })
}

function Chooser({ side, beginning }: { side: PageSide; beginning: Beginning }) {
  const { choice, places } = beginning
  const choosing = useChoosing(side, beginning)
  const { listing, typing, go, up, setTyping } = choosing
  return (
    <main onKeyDown={choosing.press}>
      <nav aria-label="Places">
        {places.map(({ path, name }) => (
          <button key={path} type="button" class={path === listing.path ? 'here' : ''} onClick={() => go(path)}>
            {name}
          </button>
        ))}
      </nav>
      <header>
        <button type="button" class="up" title="One folder up" disabled={listing.parts.length < 2} onClick={up}>
          <Drawing of="above" />
        </button>
        {typing === 'path' ? (
          <TextLine label="Path" value={listing.path} done={path => go(path, [path])} />
        ) : (
          <Path parts={listing.parts} go={go} />
        )}
        {(choice.make || choice.what === 'save') && (
          <button type="button" onClick={() => setTyping('folder')}>
            New folder
          </button>
        )}
      </header>
      {choice.message && <p class="message">{choice.message}</p>}
      {typing === 'folder' && <TextLine label="Name of the new folder" value="" done={choosing.make} />}
      <FolderList {...choosing} empty={listing.error ?? 'Nothing here'} several={choice.several ?? false} />
      <Foot choice={choice} choosing={choosing} />
    </main>
  )
}

/** What is about to be chosen, and the buttons that end the choosing. */
function Foot({ choice, choosing }: { choice: Choice; choosing: Choosing }) {
  const { chosen, name, filter, listing, problem, replacing } = choosing
  const { filters = [] } = choice
  return (
    <form
      onSubmit={event => {
        event.preventDefault()
        choosing.finish()
      }}
    >
      <div class="left">
        {choice.what === 'save' ? (
          <label>
            Name <input id="name" value={name} onInput={event => choosing.rename(event.currentTarget.value)} />
          </label>
        ) : (
          <output>{hint(choice, chosen, listing.parts.at(-1)!.name)}</output>
        )}
        {(problem || replacing) && (
          <output class="problem">{replacing ? `"${replacing}" is there already.` : problem}</output>
        )}
      </div>
      {filters.length > 1 && (
        <select
          aria-label="Kind"
          value={filter}
          onChange={event => choosing.setFilter(Number(event.currentTarget.value))}
        >
          {filters.map((kind, place) => (
            <option key={kind.name} value={place}>
              {kind.name}
            </option>
          ))}
        </select>
      )}
      <button type="button" onClick={() => choosing.answer([])}>
        Cancel
      </button>
      <button type="submit" class="standard" disabled={!choosing.canFinish}>
        {replacing ? 'Replace it' : labelOf(choice, chosen)}
      </button>
    </form>
  )
}

const Path = ({ parts, go }: { parts: Place[]; go(path: string): unknown }) => (
  <ol aria-label="Folder">
    {parts.map(({ path, name }) => (
      <li key={path}>
        <button type="button" onClick={() => go(path)}>
          {name}
        </button>
      </li>
    ))}
  </ol>
)

/** Words that Enter ends. */
function TextLine({ label, value, done }: { label: string; value: string; done(text: string): unknown }) {
  const field = useRef<HTMLInputElement>(null)
  useLayoutEffect(() => field.current?.select(), [])
  const press = (event: KeyboardEvent) => {
    if (event.key !== 'Enter') return
    event.preventDefault()
    void done(field.current!.value)
  }
  return (
    <input class="line" aria-label={label} placeholder={label} defaultValue={value} ref={field} onKeyDown={press} />
  )
}
