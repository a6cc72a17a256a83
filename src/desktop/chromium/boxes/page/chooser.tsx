// The page of the file and folder chooser.
import { render } from 'preact'
import { useLayoutEffect, useRef } from 'preact/hooks'
import type { Choice } from '../../../desktop.ts'
import type { PageSide } from '../../../page-side.ts'
import type { Beginning, Entry, Place } from '../choose.ts'
import { type Choosing, useChoosing } from './choosing.ts'
import { FolderList, ROW } from './folder-list.tsx'
import { Drawing, dress, whenThere } from './look.tsx'

export async function publishBridge(side: PageSide): Promise<void> {
  // Fetched before anything is drawn, so the first drawing already has a listing and needs no
  // waiting state.
  const beginning = (await side.request('begin')) as Beginning
  whenThere(body => {
    dress(STYLE)
    render(<Chooser side={side} beginning={beginning} />, body)
    // Preact draws at once, so the elements can be looked up right after render. Saving starts in
    // the name field, the other choices in the list, so that keys work without a click.
    const first = body.querySelector<HTMLElement>(beginning.choice.what === 'save' ? '#name' : '.list')
    // With the suggested name selected, the first letters typed replace it.
    if (first instanceof HTMLInputElement) first.select()
    first?.focus()
  })
}

function Chooser({ side, beginning }: { side: PageSide; beginning: Beginning }) {
  const { choice, places } = beginning
  // All state lives in this hook; the components below only draw it and call its functions.
  const choosing = useChoosing(side, beginning)
  const { listing, typing, go, up, setTyping } = choosing
  // Keys pressed in any field bubble up to main, where the hook's press handles Escape, Ctrl+l and
  // Ctrl+h. The path line and the line for a new folder depend on the same value, typing, so at
  // most one of them is open. A typed path is handed over twice, as the place to go and as what to
  // pick there: /a/house.png lists /a with house.png picked. When only the root is left in parts,
  // the button for going up is disabled.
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
  // A name that waits to be replaced is shown before any problem, and it also turns the button
  // into "Replace it".
  const { chosen, name, filter, listing, problem, replacing } = choosing
  // A single filter still narrows the list, but the selection is shown only from two filters on,
  // when there is something to select.
  const { filters = [] } = choice
  // Cancel is a plain button, so the standard button is the one that Enter submits with. While
  // that is disabled, Enter in the name field doesn't submit either, which keeps a blank name from
  // being saved.
  return (
    <form
      onSubmit={event => {
        // Without this the browser would submit the form itself and load the page anew, losing the
        // choice.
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

/**
 * One button for each step from the root to the folder shown; each part carries its full path,
 * which is also unique enough to be the key.
 */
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
  // The field keeps its own text and is read only at Enter. A new drawing, as after a refused
  // folder name, therefore leaves what was typed.
  const field = useRef<HTMLInputElement>(null)
  // Runs once, when the line appears, so that typing replaces the whole path; running it again
  // would select the text while somebody types.
  useLayoutEffect(() => field.current?.select(), [])
  const press = (event: KeyboardEvent) => {
    // Other keys pass on to main, so Escape still closes the line.
    if (event.key !== 'Enter') return
    event.preventDefault()
    // The line doesn't close itself: it goes away when the move to a folder succeeds, and stays
    // when a new folder is refused.
    void done(field.current!.value)
  }
  return (
    <input class="line" aria-label={label} placeholder={label} defaultValue={value} ref={field} onKeyDown={press} />
  )
}

/** What the button does that ends the choosing. */
function labelOf({ button, what }: Choice, chosen: Entry[]): string {
  // Has to match finish, which goes into a picked folder when a file is wanted. It comes before
  // the caller's own label, since the button wouldn't end the choosing then.
  if (what === 'file' && chosen.some(entry => entry.folder)) return 'Open'
  return button ?? { file: 'Choose', folder: 'Choose this folder', save: 'Save' }[what]
}

/** Says what is about to be chosen. */
function hint({ what }: Choice, chosen: Entry[], here: string): string {
  if (chosen.length > 1) return `${chosen.length} files`
  if (chosen.length === 1) return chosen[0]!.name
  // With nothing picked, a folder choice answers the folder that is shown, so that one is named.
  // For files there is nothing to name yet.
  return what === 'folder' ? here : ''
}

/**
 * ROW is written into the height of each line, so the list's code and its drawing share one
 * measure. The many "min-width: 0" rules let flex items get narrower than their text, without
 * which long names would push the layout wide instead of ending in dots. In the path the last
 * folder doesn't shrink and may take up to 60%, so the earlier ones give way first.
 */
const STYLE = `
main { height: 100%; display: grid; grid-template: auto auto auto 1fr auto / 150px 1fr; }
nav { grid-row: 1 / 5; padding: 12px 8px; overflow: auto; border-right: 1px solid var(--line); }
nav button { display: block; width: 100%; border: 0; background: none; text-align: left; padding: 5px 10px; }
nav button.here { background: var(--now-tint); font-weight: 600; }
header { display: flex; gap: 8px; align-items: center; padding: 12px 14px 10px; min-width: 0; }
header .up { padding: 4px 8px; }
header ol { flex: 1; display: flex; min-width: 0; margin: 0; padding: 0; list-style: none; justify-content: flex-start; overflow: hidden; }
header li { display: flex; align-items: center; min-width: 0; flex-shrink: 1; }
header li:last-child { flex-shrink: 0; max-width: 60%; }
header li + li::before { content: '›'; color: var(--soft); }
header li button { border: 0; background: none; padding: 4px 7px; overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
header li:last-child button { font-weight: 600; }
header > button { flex: none; }
.line { flex: 1; }
main > .line { margin: 0 14px 10px; grid-column: 2; }
.message { grid-column: 2; margin: 0 14px 10px; color: var(--soft); }
.list { grid-column: 2; grid-row: 4; overflow: auto; background: var(--card); border-top: 1px solid var(--line); outline: none; }
.list:focus-visible > .at { outline: 2px solid var(--now); outline-offset: -2px; }
.list > div { display: grid; grid-template-columns: 18px 1fr 110px 70px; gap: 10px; align-items: center; height: ${ROW}px; padding: 0 14px; }
.list > div:hover { background: var(--sheet); }
.list > div[aria-selected='true'] { background: var(--now-tint); }
.list > div > span { color: var(--soft); white-space: nowrap; overflow: hidden; text-overflow: ellipsis; }
.list > div > .name { color: var(--ink); }
.list > .faint { opacity: 0.55; }
.list .size { text-align: right; }
.list > p { text-align: center; color: var(--soft); margin-top: 40px; }
svg { width: 18px; height: 18px; display: block; color: var(--soft); }
svg.folder { color: var(--now); fill: var(--now-tint); }
form { grid-column: 1 / 3; display: flex; gap: 8px; align-items: center; padding: 12px 14px; border-top: 1px solid var(--line); }
form .left { flex: 1; min-width: 0; }
form .left output { display: block; overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
form label { display: flex; gap: 8px; align-items: center; }
form input { flex: 1; min-width: 0; }
form .left .problem { color: var(--warn); font-weight: 600; }
`
