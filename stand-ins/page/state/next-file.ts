import { signal } from '@preact/signals'
import { choose, file } from './place.ts'

/** The files of the list, as Up and Down go through them. */
export const order = signal<string[]>([])

/** The one to which Tab comes in a list: the chosen file, or the first where that is not among them. */
export function doorTo(paths: string[]): string | undefined {
  return paths.find(path => path === file.value) ?? paths[0]
}

export function chooseNext(by: 1 | -1): void {
  const paths = order.peek()
  const here = paths.indexOf(file.peek() ?? '')
  const next = paths[here < 0 ? (by > 0 ? 0 : paths.length - 1) : here + by]
  if (next !== undefined) choose(next)
}
