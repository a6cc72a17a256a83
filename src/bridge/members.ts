/*
 * Turns a table of channel entries into the functions that a page calls. Requests and sends shape
 * their arguments by the entry's marks; the other entries take a listener and return what
 * `side.listen` returns.
 */
import { type Entry, person, type Table } from '../channels/table.ts'
import type { PageSide } from '../desktop/page-side.ts'

/** A table's members as the page calls them: each sends its own number of arguments, whatever it was given. */
export function members(side: PageSide, table: Table): Record<string, unknown> {
  return Object.fromEntries(Object.entries(table).map(([name, entry]) => [name, member(side, entry)]))
}

function member(side: PageSide, entry: Entry) {
  if (entry.kind === 'request' || entry.kind === 'send') {
    const marks = entry.marks.filter(mark => mark !== person)
    // Goes by the marks, not by what was given: with two marks, a third argument is dropped, and a
    // missing second is undefined unless `sends` changes it.
    const args = (given: unknown[]) => marks.map((mark, at) => (mark.sends ? mark.sends(given[at]) : given[at]))
    if (entry.kind === 'request') return (...given: unknown[]) => side.request(entry.channel, ...args(given))
    return (...given: unknown[]) => side.send(entry.channel, ...args(given))
  }
  return (told: (...payload: unknown[]) => void) => {
    // A failed request is swallowed, so that it does not become an unhandled rejection; the
    // listener is added all the same.
    if (entry.kind === 'push' && entry.armedBy) side.request(entry.armedBy).catch(() => {})
    return side.listen(entry.channel, (...payload: unknown[]) => told(...payload))
  }
}
