import { lstatSync } from 'node:fs'
import { join, parse } from 'node:path'

const TRIES = 999

/** The name, or the first free one made of it, for a file put into a folder. */
export function freeName(folder: string, name: string): string {
  // A link that leads nowhere takes its name too.
  const isFree = (candidate: string) => !lstatSync(join(folder, candidate), { throwIfNoEntry: false })
  if (isFree(name)) return name
  // ".env" has no extension: as "-2.env" it would be shared.
  const { name: base, ext: end } = parse(name)
  for (let n = 2; n <= TRIES; n++) {
    const next = `${base}-${n}${end}`
    if (isFree(next)) return next
  }
  return `${base}-${Date.now()}${end}`
}
