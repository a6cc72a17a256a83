import { isNothingMarked } from './never-share-rules.ts'

/**
 * One never-share list of two that were both only added to at their end, so that nobody's files are open until a person
 * has settled which list stands. Nothing when a side took a rule out, or brings files back with a "!".
 */
export function joinedNeverShare(base: string, mine: string, theirs: string): string | undefined {
  const ours = rulesAdded(base, mine)
  if (!ours || !rulesAdded(base, theirs)) return undefined
  const known = new Set(theirs.split(/\r?\n/))
  const missing = ours.filter(line => !known.has(line))
  if (missing.length === 0) return theirs
  return `${theirs}${/[^\n]$/.test(theirs) ? '\n' : ''}${missing.join('\n')}\n`
}

function rulesAdded(base: string, list: string): string[] | undefined {
  const lines = addedAtEnd(base, list)
    ?.split(/\r?\n/)
    .filter(line => line.trim() !== '')
  const opensFiles = lines?.some(line => line.trim().startsWith('!')) || isNothingMarked(lines ?? [])
  return opensFiles ? undefined : lines
}

/** What stands in a list behind its earlier text; nothing when it differs from that in another way. */
export function addedAtEnd(earlier: string, list: string): string | undefined {
  const added = list.slice(earlier.length)
  const isAtLineEnd = earlier === '' || earlier.endsWith('\n') || /^\r?\n/.test(added)
  return list.startsWith(earlier) && isAtLineEnd ? added : undefined
}
