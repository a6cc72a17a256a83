import { lstatSync, type Stats, statSync } from 'node:fs'

/** What lies at a path, at the end of any links; nothing also where a file stands in place of a folder on the way there. */
export function statAt(path: string): Stats | undefined {
  return unlessNoFolder(() => statSync(path, { throwIfNoEntry: false }))
}

/** The same of a link itself. */
export function lstatAt(path: string): Stats | undefined {
  return unlessNoFolder(() => lstatSync(path, { throwIfNoEntry: false }))
}

/** What tells a file from all others on its drive; on Windows it is too long for a plain number. */
export function idAt(path: string): bigint | undefined {
  return unlessNoFolder(() => statSync(path, { bigint: true, throwIfNoEntry: false }))?.ino
}

function unlessNoFolder<Found>(look: () => Found | undefined): Found | undefined {
  try {
    return look()
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOTDIR') return undefined
    throw error
  }
}
