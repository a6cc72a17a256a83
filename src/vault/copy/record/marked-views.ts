import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { liveSwaps, type PathSwap } from './swaps-record.ts'

const VIEW_MARK = /^(?:<{7}|\|{7}|>{7}) /m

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
