/*
 * Keeps the state of the chooser page in one hook and returns it with the functions that change
 * it. Moving about goes through go, which fetches a listing from the other side and resets what
 * belonged to the old one. Ending goes through answer, reached from finish, open or Escape; saving
 * first asks for the full path and whether something is there.
 */
import { useState } from 'preact/hooks'
import { shortcutKey } from '../../../../base/shortcut-key.ts'
import type { PageSide } from '../../../page-side.ts'
import type { Beginning, Entry, Listing } from '../choose.ts'

/** What a person has chosen so far, and all that they can do about it. */
export function useChoosing(side: PageSide, beginning: Beginning) {
  const { what, filters = [] } = beginning.choice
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
  // Worked out anew at each drawing, so a picked entry that a filter or the dot rule hides no
  // longer counts, nor does a file when a folder is wanted.
  const chosen = entries.filter(({ path, folder }) => picked.includes(path) && (folder || what !== 'folder'))
  const wanted = (entry: Entry) => entry.folder === (what === 'folder')

  const go = async (path: string, then: string[] = []) => {
    // The current path goes along as the base for a relative one. State changes only after the
    // answer, so a failed request leaves the old listing.
    setListing((await side.request('list', path, listing.path)) as Listing)
    setPicked(then)
    setProblem('')
    setReplacing('')
    setTyping(undefined)
    const list = document.querySelector<HTMLElement>('.list')
    list?.scrollTo({ top: 0 })
    // When saving, the focus stays in the name field.
    if (what !== 'save') list?.focus()
  }
  const up = () => {
    const above = listing.parts.at(-2)
    // The folder just left is picked in the one above.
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
      // Must come after go, which clears the problem.
      setProblem((error as Error).message)
    }
  }
  const save = async () => {
    const path = (await side.request('pathOf', listing.path, name)) as { path: string; isThere: boolean }
    // The first attempt only warns; the second answers. Changing the name takes the warning back.
    if (path.isThere && !replacing) setReplacing(name)
    else await answer([path.path])
  }
  const finish = () => {
    const folder = chosen.find(entry => entry.folder)
    if (what === 'save') save().catch(error => setProblem(error.message))
    else if (what === 'file' && folder) void go(folder.path)
    else void answer(chosen.length > 0 ? chosen.map(entry => entry.path) : [listing.path])
  }
  const canFinish = what === 'save' ? name.trim() !== '' : what === 'folder' || chosen.length > 0

  const open = (entry: Entry) => {
    if (entry.folder) void go(entry.path)
    else if (what === 'save') finish()
    else if (wanted(entry)) void answer([entry.path])
  }
  const rename = (text: string) => {
    setName(text)
    setReplacing('')
  }
  const pick = (paths: string[], { name, folder }: Entry) => {
    setPicked(paths)
    if (what === 'save' && !folder) rename(name)
  }
  const press = (event: KeyboardEvent) => {
    // Only the key is made lower case, so Ctrl+L gives "Ctrl l".
    const key = `${event.ctrlKey ? 'Ctrl ' : ''}${shortcutKey(event).toLowerCase()}`
    // Escape first closes an open line; only without one does it end the choosing with nothing.
    if (key === 'escape') typing ? setTyping(undefined) : void answer([])
    else if (key === 'Ctrl l') setTyping('path')
    else if (key === 'Ctrl h') setDotted(!dotted)
    else return
    event.preventDefault()
  }

  return {
    ...{ listing, entries, picked, chosen, name, filter, typing, problem, replacing, canFinish },
    ...{ wanted, go, up, make, answer, finish, open, rename, pick, press, setFilter, setTyping },
  }
}

export type Choosing = ReturnType<typeof useChoosing>

/** Whether a file is of the kind that is looked for; "*" stands for all. */
function fits(name: string, endings: string[] | undefined): boolean {
  if (!endings || endings.includes('*')) return true
  // The dot is part of the match: "txt" fits A.TXT but not "atxt".
  return endings.some(ending => name.toLowerCase().endsWith(`.${ending.toLowerCase()}`))
}
