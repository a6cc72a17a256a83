import { homedir } from 'node:os'
import { isInside, keyOf, placeOf, protectedPlaces } from './protected-places.ts'
import { currentAccess, currentFullDisk, type SearchAccess } from './search-access.ts'

/** What searching and unasked browsing may read. */
export type SearchReadFilter = {
  mayRead(path: string): boolean
  /** What a walk of the home folder leaves out. */
  prune: string[]
  /** Allowed folders in what it leaves out, which it visits all the same. */
  extraRoots: string[]
  /** Whether anything can be refused at all. */
  withholds: boolean
  home: string
}

/** The filter as the person's choice and the system have it at this moment. */
export function liveGate(): SearchReadFilter {
  const { platform } = process
  const home = homedir()
  if (platform !== 'darwin') return makeGate({ platform, home, access: { mode: 'ask', folders: [] }, fullDisk: true })
  return makeGate({ platform, home, access: currentAccess(), fullDisk: currentFullDisk(false, platform) })
}

export function makeGate(now: {
  platform: NodeJS.Platform
  home: string
  access: SearchAccess
  fullDisk: boolean
}): SearchReadFilter {
  const { home } = now
  if (now.platform !== 'darwin' || now.fullDisk)
    return { mayRead: () => true, prune: [], extraRoots: [], withholds: false, home }

  const allowed = now.access.folders.filter(folder => folder.startsWith('/'))
  // One that is allowed whole is walked with the home folder.
  const prune = protectedPlaces(home)
    .map(place => place.root)
    .filter(root => isInside(root, home) && !allowed.some(folder => keyOf(folder) === keyOf(root)))
  return {
    mayRead(path) {
      const place = placeOf(path, home)
      return !place || allowed.some(folder => isInside(folder, place.root) && isInside(path, folder))
    },
    prune,
    extraRoots: allowed
      .filter(folder => placeOf(folder, home))
      .filter(folder => !isInside(folder, home) || prune.some(root => isInside(folder, root))),
    withholds: true,
    home,
  }
}
