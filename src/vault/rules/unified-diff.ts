import { MIB } from '../../base/sizes.ts'
import { matchLines, splitLines } from './match-lines.ts'

type UnifiedDiff = { text: string; added: number; removed: number }

/** The changes between two texts as a unified diff; nothing when they are too far apart. */
export async function unifiedDiff(
  a: string,
  b: string,
  names: { from: string; to: string },
  context = 3,
): Promise<UnifiedDiff | undefined> {
  const { above, one, other } = whereTheyDiffer(a, b, context)
  const lines =
    one.length + other.length > COMPARED_MOST ? undefined : await diffLines(splitLines(one), splitLines(other))
  if (!lines) return undefined
  const hunks = hunkRanges(lines, context).map(([from, to]) => hunkText(lines, from, to, above))
  return {
    text: hunks.length === 0 ? '' : `--- ${names.from}\n+++ ${names.to}\n${hunks.join('')}`,
    added: lines.filter(one => one.mark === '+').length,
    removed: lines.filter(one => one.mark === '-').length,
  }
}

/** Of more letters, the lines alone would fill the memory. */
const COMPARED_MOST = 64 * MIB

/**
 * Two texts without the lines that both begin and end with, but for the context of what lies between: of a table of a million
 * rows mostly one changes. `above` is how many lines went at the beginning.
 */
function whereTheyDiffer(a: string, b: string, context: number): { above: number; one: string; other: string } {
  const shorter = Math.min(a.length, b.length)
  let same = 0
  while (same < shorter && a.charCodeAt(same) === b.charCodeAt(same)) same++
  let from = same
  // The line itself, and those before it.
  for (let line = 0; line <= context && from > 0; line++) from = from < 2 ? 0 : a.lastIndexOf('\n', from - 2) + 1
  let left = 0
  while (left < shorter - same && a.charCodeAt(a.length - 1 - left) === b.charCodeAt(b.length - 1 - left)) left++
  let to = a.length - left
  for (let line = 0; line <= context && to < a.length; line++) to = a.indexOf('\n', to) + 1 || a.length
  let above = 0
  for (let at = a.indexOf('\n'); at >= 0 && at < from; at = a.indexOf('\n', at + 1)) above++
  return { above, one: a.slice(from, to), other: b.slice(from, b.length - a.length + to) }
}

/** One line of either text: kept, removed or added, and how many lines of each side stand before it. */
type DiffLine = { mark: ' ' | '-' | '+'; line: string; aBefore: number; bBefore: number }

async function diffLines(a: readonly string[], b: readonly string[]): Promise<DiffLine[] | undefined> {
  const matched = await matchLines(a, b)
  if (!matched) return undefined
  const lines: DiffLine[] = []
  let aAt = 0
  let bAt = 0
  while (aAt < a.length || bAt < b.length) {
    const partner = aAt < a.length ? (matched[aAt] as number) : b.length
    const mark = partner === bAt ? ' ' : partner < 0 ? '-' : '+'
    lines.push({ mark, line: (mark === '+' ? b[bAt] : a[aAt]) ?? '', aBefore: aAt, bBefore: bAt })
    if (mark !== '+') aAt++
    if (mark !== '-') bAt++
  }
  return lines
}

/** Changes with at most twice the context between them share a hunk. */
function hunkRanges(lines: readonly DiffLine[], context: number): [number, number][] {
  const ranges: [number, number][] = []
  for (const [at, one] of lines.entries()) {
    if (one.mark === ' ') continue
    const from = Math.max(0, at - context)
    const to = Math.min(lines.length, at + 1 + context)
    const last = ranges.at(-1)
    if (last && from <= last[1]) last[1] = to
    else ranges.push([from, to])
  }
  return ranges
}

function hunkText(lines: readonly DiffLine[], from: number, to: number, above: number): string {
  const hunk = lines.slice(from, to)
  const first = hunk[0] as DiffLine
  const aCount = hunk.filter(one => one.mark !== '+').length
  const bCount = hunk.filter(one => one.mark !== '-').length
  const aStart = above + first.aBefore + (aCount === 0 ? 0 : 1)
  const bStart = above + first.bBefore + (bCount === 0 ? 0 : 1)
  const body = hunk.map(({ mark, line }) =>
    line.endsWith('\n') ? mark + line : `${mark}${line}\n\\ No newline at end of file\n`,
  )
  return `@@ -${aStart},${aCount} +${bStart},${bCount} @@\n${body.join('')}`
}
