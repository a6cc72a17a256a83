import { useLayoutEffect, useRef, useState } from 'preact/hooks'
import { formatBytes } from '../../../../base/sizes.ts'
import type { Entry } from '../choose.ts'
import { Drawing } from './look.tsx'

/** How high a file's line is. */
export const ROW = 30

type Props = {
  entries: Entry[]
  /** Said where there are none. */
  empty: string
  several: boolean
  /** Whether an entry is of the kind that is looked for. */
  wanted(entry: Entry): boolean
  /** The paths of the picked entries, the latest last. */
  picked: string[]
  pick(paths: string[], latest: Entry): void
  open(entry: Entry): void
  finish(): void
  up(): void
}

const MOVES: Record<string, number> = { ArrowDown: 1, ArrowUp: -1, PageDown: 12, PageUp: -12, Home: -1e9, End: 1e9 }
/** Letters typed within this time of each other belong to one name. */
const ONE_NAME_MS = 900
/** More than any display has room for. */
const DRAWN = 200

/** What lies in a folder, to be picked with mouse or keys. */
export function FolderList({ entries, empty, several, wanted, picked, pick, open, finish, up }: Props) {
  const list = useRef<HTMLDivElement>(null)
  const typed = useRef({ text: '', at: 0 })
  const at = entries.findIndex(entry => entry.path === picked.at(-1))
  const current = entries[at]

  // A folder of photographs holds tens of thousands: only those near the ones in sight are drawn.
  const [scrolled, setScrolled] = useState(0)
  const first = Math.max(0, Math.min(Math.floor(scrolled / ROW) - DRAWN / 4, entries.length - DRAWN))
  const drawn = entries.slice(first, first + DRAWN)
  const roomFor = (rows: number) => <i style={{ display: 'block', height: `${rows * ROW}px` }} />

  useLayoutEffect(() => {
    const { scrollTop = 0, clientHeight = 0 } = list.current ?? {}
    const top = Math.min(Math.max(scrollTop, (at + 1) * ROW - clientHeight), Math.max(0, at) * ROW)
    if (current) list.current?.scrollTo({ top })
  }, [current])

  const take = (entry: Entry | undefined, { add = false, upTo = false } = {}) => {
    if (!entry) return
    const others = picked.filter(path => path !== entry.path)
    if (!several || !wanted(entry) || !(add || upTo)) pick([entry.path], entry)
    else if (upTo && current) {
      const [from, to] = [at, entries.indexOf(entry)].sort((a, b) => a - b) as [number, number]
      const between = entries.slice(from, to + 1).filter(wanted)
      pick(
        [...new Set([...others, ...between.map(({ path }) => path)])].filter(p => p !== entry.path).concat(entry.path),
        entry,
      )
    } else pick(others.length < picked.length ? others : [...others, entry.path], entry)
  }
  const seek = (letter: string) => {
    const now = performance.now()
    const before = now - typed.current.at < ONE_NAME_MS ? typed.current.text : ''
    const named = (text: string) => entries.find(({ name }) => name.toLowerCase().startsWith(text))
    const text = named(before + letter.toLowerCase()) ? before + letter.toLowerCase() : letter.toLowerCase()
    typed.current = { text, at: now }
    take(named(text))
  }
  const press = (event: KeyboardEvent) => {
    const { key, altKey, ctrlKey, metaKey, shiftKey } = event
    const move = altKey ? undefined : MOVES[key]
    if (move !== undefined) take(entries[Math.max(0, Math.min(entries.length - 1, at + move))], { upTo: shiftKey })
    else if (key === 'Backspace' || key === 'ArrowLeft' || (altKey && key === 'ArrowUp')) up()
    else if (key === 'ArrowRight' && current?.folder) open(current)
    else if (key === 'Enter') current && picked.length === 1 ? open(current) : finish()
    else if (key === ' ' && several) take(current, { add: true })
    else if (key.length === 1 && !ctrlKey && !metaKey && !altKey) seek(key)
    else return
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    <div
      class="list"
      role="listbox"
      aria-label="Files and folders"
      aria-multiselectable={several}
      aria-activedescendant={current ? 'current' : undefined}
      tabIndex={0}
      ref={list}
      onKeyDown={press}
      onScroll={event => setScrolled(event.currentTarget.scrollTop)}
    >
      {roomFor(first)}
      {drawn.map((entry, place) => (
        // biome-ignore lint/a11y/useFocusableInteractive: the list has the focus for all of them
        // biome-ignore lint/a11y/useKeyWithClickEvents: the list hears the keys
        <div
          key={entry.path}
          id={entry === current ? 'current' : undefined}
          role="option"
          aria-setsize={entries.length}
          aria-posinset={first + place + 1}
          aria-selected={picked.includes(entry.path)}
          class={`${entry === current ? 'at' : ''} ${wanted(entry) || entry.folder ? '' : 'faint'}`}
          onClick={event => take(entry, { add: event.ctrlKey || event.metaKey, upTo: event.shiftKey })}
          onDblClick={() => open(entry)}
        >
          <Drawing of={entry.folder ? 'folder' : 'file'} />
          <span class="name">{entry.name}</span>
          <span>{timeText(entry.changed)}</span>
          <span class="size">{entry.folder ? '' : formatBytes(entry.size)}</span>
        </div>
      ))}
      {roomFor(entries.length - first - drawn.length)}
      {entries.length === 0 && <p>{empty}</p>}
    </div>
  )
}

const day = new Intl.DateTimeFormat('en-GB', { dateStyle: 'medium' })
const minute = new Intl.DateTimeFormat('en-GB', { timeStyle: 'short' })

function timeText(changed: number): string {
  const at = new Date(changed)
  return at.toDateString() === new Date().toDateString() ? minute.format(at) : day.format(at)
}
