import { diffArrays } from 'diff'

/** A page before and after, from 1; `isSame` is missing until both were looked at. */
export type Leaf = { was?: number | undefined; is?: number | undefined; isSame?: boolean }

/**
 * Which pages belong together, by their looks as far as those are known. Where pages were put in or taken out, that shows
 * once all are known.
 */
export function leavesOf(many: { was: number; is: number }, was: string[], is: string[]): Leaf[] {
  if (many.was === many.is || was.length < many.was || is.length < many.is) {
    return Array.from({ length: Math.max(many.was, many.is) }, (_, at) => ({
      was: at < many.was ? at + 1 : undefined,
      is: at < many.is ? at + 1 : undefined,
      ...(many.was === many.is && was[at] && is[at] && { isSame: was[at] === is[at] }),
    }))
  }
  const leaves: Leaf[] = []
  let [old, next] = [0, 0]
  let gone: Leaf[] = []
  for (const { count, removed, added } of diffArrays(was, is)) {
    for (let at = 0; at < count; at++) {
      if (removed) leaves.push({ was: ++old, isSame: false })
      // What came in the place of a page is what became of it.
      else if (added && gone[at]) gone[at]!.is = ++next
      else if (added) leaves.push({ is: ++next, isSame: false })
      else leaves.push({ was: ++old, is: ++next, isSame: true })
    }
    gone = removed ? leaves.slice(-count) : []
  }
  return leaves
}
