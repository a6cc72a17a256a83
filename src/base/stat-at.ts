import { lstatSync, type Stats, statSync } from 'node:fs'

/** What lies at a path, at the end of any links; nothing also where a file stands in place of a folder on the way there. */
export function statAt(path: string): Stats | undefined {
  return unlessNoFolder(() => statSync(path, { throwIfNoEntry: false }))
}

/** The same of a link itself. */
export function lstatAt(path: string): Stats | undefined {
  return unlessNoFolder(() => lstatSync(path, { throwIfNoEntry: false }))
}

function unlessNoFolder(look: () => Stats | undefined): Stats | undefined {
  try {
    return look()
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOTDIR') return undefined
    throw error
  }
}
