// The page of the file and folder chooser.
import { render } from 'preact'
import { useLayoutEffect, useRef, useState } from 'preact/hooks'
import type { PageSide } from '../../../page-side.ts'
import type { Beginning } from '../choose.ts'
import type { Entry, Listing, Place } from '../folder-listing.ts'
import { STYLE } from './chooser-style.ts'
import { fits, hint, labelOf } from './chooser-words.ts'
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
  const { what, several = false, filters = [] } = choice
  const [listing, setListing] = useState(beginning.listing)
  const [picked, setPicked] = useState<string[]>(beginning.picked)
  const [name, setName] = useState(beginning.name)
  const [filter, setFilter] = useState(0)
  const [dotted, setDotted] = useState(false)
  const [typing, setTyping] = useState<'path' | 'folder'>()
  const [problem, setProblem] = useState('')
  /** The name of a file that is there, once the person was told so. */
  const [replacing, setReplacing] = useState('')

  const { endings } = filters[filter] ?? {}
  const seen = ({ name, folder }: Entry) => (dotted || !name.startsWith('.')) && (folder || fits(name, endings))
  const entries = listing.entries.filter(seen)
  const wanted = (entry: Entry) => entry.folder === (what === 'folder')
  const chosen = entries.filter(entry => picked.includes(entry.path))

  const go = async (path: string, then: string[] = []) => {
    setListing((await side.request('list', path, listing.path)) as Listing)
    setPicked(then)
    setProblem('')
    setReplacing('')
    setTyping(undefined)
    if (what !== 'save') document.querySelector<HTMLElement>('.list')?.focus()
  }
  const up = () => {
    const above = listing.parts.at(-2)
    if (above) void go(above.path, [listing.path])
  }
  const make = async (called: string) => {
    const { path, error = '' } = (await side.request('make', listing.path, called)) as { path?: string; error?: string }
    if (path) await go(listing.path, [path])
    else setProblem(error)
  }
  const answer = async (paths: string[]) => {
    try {
      await side.request('answer', paths)
    } catch (error) {
      await go(listing.path)
      setProblem((error as Error).message)
    }
  }
  const save = async () => {
    const path = (await side.request('pathOf', listing.path, name)) as { path: string; isThere: boolean }
    if (path.isThere && !replacing) setReplacing(name)
    else await answer([path.path])
  }
  const finish = () => {
    const folder = chosen.find(entry => entry.folder)
    if (what === 'save') save().catch(error => setProblem(error.message))
    else if (what === 'file' && folder) void go(folder.path)
    else void answer(chosen.length > 0 ? chosen.map(entry => entry.path) : [listing.path])
  }
  const open = (entry: Entry) => {
    if (entry.folder) void go(entry.path)
    else if (what === 'save') finish()
    else if (wanted(entry)) void answer([entry.path])
  }
  const pick = (paths: string[], { name, folder }: Entry) => {
    setPicked(paths)
    if (what === 'save' && !folder) rename(name)
  }
  const rename = (text: string) => {
    setName(text)
    setReplacing('')
  }
  const press = (event: KeyboardEvent) => {
    const key = `${event.ctrlKey ? 'Ctrl ' : ''}${event.key.toLowerCase()}`
    if (key === 'escape') typing ? setTyping(undefined) : void answer([])
    else if (key === 'Ctrl l') setTyping('path')
    else if (key === 'Ctrl h') setDotted(!dotted)
    else return
    event.preventDefault()
  }

  const canFinish = what === 'save' ? name.trim() !== '' : what === 'folder' || chosen.length > 0
  return (
    <main onKeyDown={press}>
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
          <TextLine label="Path" value={listing.path} done={path => go(path)} />
        ) : (
          <Path parts={listing.parts} go={go} />
        )}
        {choice.make !== false && what !== 'file' && (
          <button type="button" onClick={() => setTyping('folder')}>
            New folder
          </button>
        )}
      </header>
      {choice.message && <p class="message">{choice.message}</p>}
      {typing === 'folder' && <TextLine label="Name of the new folder" value="" done={make} />}
      <FolderList
        entries={entries}
        empty={listing.error ?? 'Nothing here'}
        {...{ several, wanted, picked, pick, open, finish, up }}
      />
      <form
        onSubmit={event => {
          event.preventDefault()
          finish()
        }}
      >
        <div class="left">
          {what === 'save' ? (
            <label>
              Name <input id="name" value={name} onInput={event => rename(event.currentTarget.value)} />
            </label>
          ) : (
            <output>{hint(choice, chosen, listing.parts.at(-1)!.name)}</output>
          )}
          {(problem || replacing) && (
            <output class="problem">{replacing ? `"${replacing}" is there already.` : problem}</output>
          )}
        </div>
        {filters.length > 1 && (
          <select aria-label="Kind" value={filter} onChange={event => setFilter(Number(event.currentTarget.value))}>
            {filters.map((kind, place) => (
              <option key={kind.name} value={place}>
                {kind.name}
              </option>
            ))}
          </select>
        )}
        <button type="button" onClick={() => answer([])}>
          Cancel
        </button>
        <button type="submit" class="standard" disabled={!canFinish}>
          {replacing ? 'Replace it' : labelOf(choice, chosen)}
        </button>
      </form>
    </main>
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
