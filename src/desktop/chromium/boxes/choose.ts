import { statSync } from 'node:fs'
import { dirname, extname, isAbsolute, join, resolve } from 'node:path'
import { isFolder } from '../../../base/is-folder.ts'
import type { Choice, Window } from '../../desktop.ts'
import type { Windows } from '../windows.ts'
import {
  folderMeant,
  type Listing,
  listFolder,
  makeFolder,
  type Place,
  startOf,
  usualPlaces,
} from './folder-listing.ts'
import { askInWindow } from './own-window.ts'

/** What the chooser's page begins with. */
export type Beginning = { choice: Choice; places: Place[]; listing: Listing; picked: string[]; name: string }

/** Lets the person choose files or folders; an empty list when they chose none. */
export function choose(windows: Windows, choice: Choice, over?: Window): Promise<string[]> {
  return askInWindow(
    windows,
    {
      script: 'chooser',
      title: choice.title,
      size: { width: 780, height: 560 },
      handlers: {
        async begin(): Promise<Beginning> {
          const { folder, name } = startOf(choice.start)
          const picked = name ? [join(folder, name)] : []
          return { choice, places: usualPlaces(), listing: await listFolder(folder), picked, name }
        },
        list: (path: string, from: string) => listFolder(folderMeant(path, from)),
        make: (parent: string, name: string) => makeFolder(parent, name),
        pathOf(folder: string, name: string) {
          // Whoever names a file anew means one of the same kind.
          const path = resolve(folder, name.trim() + (extname(name) ? '' : extname(startOf(choice.start).name)))
          return { path, isThere: statSync(path, { throwIfNoEntry: false }) !== undefined }
        },
      },
      answer: sent => chosen(choice, sent),
      closed: [],
    },
    over,
  )
}

/** What was chosen a moment ago may be gone by now, and a name that was typed may lead anywhere. */
function chosen({ what, several }: Choice, sent: unknown): string[] {
  if (!Array.isArray(sent) || !sent.every(path => typeof path === 'string' && isAbsolute(path)))
    throw new Error('nothing that can be chosen')
  const paths = sent.slice(0, several ? undefined : 1) as string[]
  for (const path of paths) {
    if (what === 'save') {
      if (isFolder(path)) throw new Error(`${path} is a folder`)
      if (!isFolder(dirname(path))) throw new Error(`There is no folder ${dirname(path)}`)
      continue
    }
    const fits = isFolder(path) === (what === 'folder')
    if (!fits || (what === 'file' && !statSync(path, { throwIfNoEntry: false })))
      throw new Error(`${path} is not there any more`)
  }
  return paths
}
