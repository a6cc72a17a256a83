/*
 * Turns a typed list of wishes into criteria and ranks board posts by them, without reading or
 * storing anything itself. The parser refuses the whole text at the first piece it does not know.
 * The sorter takes the criteria along with the edited paths and the current branch, which its
 * caller must supply.
 */
import type { PostedEntry } from './board-records.ts'

const CRITERIA_MOST = 10
const AUTHOR = /^author:([\w .:@-]{1,80})$/i

/** What is to come first in the news, in order: "editing", "branch" or "author:<name>". */
export type NewsOrder = string[]

/** An order as people type it, with commas. */
export function parseNewsFirst(text: string): { first: NewsOrder; error?: undefined } | { error: string } {
  const pieces = text
    .split(',')
    .map(piece => piece.trim())
    .filter(piece => piece !== '')
  const first: NewsOrder = []
  for (const piece of pieces) {
    const author = AUTHOR.exec(piece)?.[1]?.trim()
    if (/^(?:editing|branch)$/i.test(piece)) first.push(piece.toLowerCase())
    else if (author) first.push(`author:${author}`)
    else {
      const error = `"${piece}" is not something to put first: editing, branch, or author:<name> (comma separated, in order)`
      return { error }
    }
  }
  return first.length > CRITERIA_MOST ? { error: 'at most ten, in order' } : { first }
}

/** Board entries with those first that the order names; the others keep theirs. */
export function orderFirst<Posted extends PostedEntry>(
  entries: Posted[],
  order: NewsOrder | null,
  { editing, branch }: { editing: readonly string[]; branch: string | null },
): Posted[] {
  // Null and an empty order both hand back the very same array; otherwise the result is a new one.
  if (!order?.length) return entries
  const edited = editing.map(path => path.toLowerCase())
  const meets = (posted: Posted) => (criterion: string) => {
    if (criterion === 'editing') return isOnEdited(posted, edited)
    const { author, branch: written } = posted.entry
    // Without a known branch this criterion matches no post, not even one that names none itself.
    if (criterion === 'branch') return !!branch && written?.id?.toLowerCase() === branch.toLowerCase()
    return author?.name?.toLowerCase() === criterion.slice('author:'.length).toLowerCase()
  }
  const ranked = entries.map(posted => {
    const rank = order.findIndex(meets(posted))
    // Posts that meet nothing share the rank after the last criterion, and as the sort is stable,
    // equal ranks keep their incoming order.
    return { posted, rank: rank < 0 ? order.length : rank }
  })
  return ranked.sort((a, b) => a.rank - b.rank).map(({ posted }) => posted)
}

function isOnEdited({ thread }: PostedEntry, edited: string[]): boolean {
  const label = thread.label?.toLowerCase()
  if (!label || (thread.level !== 'file' && thread.level !== 'folder')) return false
  const folder = `${label.replace(/\/$/, '')}/`
  return edited.some(path => path === label || (thread.level === 'folder' && path.startsWith(folder)))
}
