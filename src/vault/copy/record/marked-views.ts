import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { liveSwaps, type PathSwap, viewFilesOf } from './swaps-record.ts'

const VIEW_MARK = /^(?:<{7}|\|{7}|>{7}) /m
const DIVIDER = '======='

/** The clashing files that hold both versions between marked lines, as a three-way view left them. */
export function markedViews(root: string): string[] {
  const { paths } = liveSwaps(root)
  return Object.keys(paths).filter(path => isMarkedView(root, path, paths[path]!))
}

export function isMarkedView(root: string, path: string, { at, viewed }: PathSwap): boolean {
  const file = join(root, path)
  return (
    at === undefined && viewed?.[path] !== undefined && existsSync(file) && VIEW_MARK.test(readFileSync(file, 'latin1'))
  )
}

/**
 * The digest of the text that a three-way view merged onto a path, which may go again; none when a line of the person's own
 * stands only there, since they took it out of their version beside it.
 */
export function passingText(root: string, path: string, swap: PathSwap): string | null {
  const digest = swap.viewed?.[path] ?? null
  const beside = viewFilesOf(path, swap)
  if (digest === null || beside.every(file => swap.viewed?.[file] !== null)) return digest
  const elsewhere = new Set(beside.flatMap(file => linesAt(root, file)))
  const isElsewhere = (line: string) => elsewhere.has(line) || line === DIVIDER || VIEW_MARK.test(line)
  return linesAt(root, path).every(isElsewhere) ? digest : null
}

function linesAt(root: string, path: string): string[] {
  const file = join(root, path)
  return existsSync(file) ? readFileSync(file, 'latin1').split('\n') : []
}
