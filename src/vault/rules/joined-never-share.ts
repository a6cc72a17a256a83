import { isNothingMarked } from './never-share-rules.ts'

/**
 * One never-share list of two that were both only added to at their end, so that nobody's files are open until a person
 * has settled which list stands. Nothing when a side took a rule out, or brings files back with a "!".
 */
export function joinedNeverShare(base: string, mine: string, theirs: string): string | undefined {
  const ours = linesAdded(base, mine)
  if (!ours || !linesAdded(base, theirs)) return undefined
  const known = new Set(theirs.split(/\r?\n/))
  const missing = ours.filter(line => !known.has(line))
  if (missing.length === 0) return theirs
  return `${theirs}${/[^\n]$/.test(theirs) ? '\n' : ''}${missing.join('\n')}\n`
}

function linesAdded(base: string, list: string): string[] | undefined {
  const added = list.slice(base.length)
  const isAtLineEnd = base === '' || base.endsWith('\n') || /^\r?\n/.test(added)
  const lines = added.split(/\r?\n/).filter(line => line.trim() !== '')
  const opensFiles = lines.some(line => line.trim().startsWith('!')) || isNothingMarked(lines)
  return list.startsWith(base) && isAtLineEnd && !opensFiles ? lines : undefined
}
