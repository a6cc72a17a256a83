import { dirname, resolve } from 'node:path'
import { isRecent } from '../../base/recent.ts'
import { realPlace } from '../../install/path-key.ts'
import { hasDot } from '../engine/vault-paths.ts'
import { projectOf, projectsNow } from './projects-file.ts'

const MEMO_MS = 5000
const MEMOS_MOST = 2000
const FOLDERS_UP = 40

const rootOfSeen = new Map<string, { at: number; root: string | null }>()

/** The root of the published project that a folder lies in, or null. The nearest copy around the folder decides. */
export function projectRootOf(folder: string): string | null {
  const start = resolve(folder)
  const known = rootOfSeen.get(start)
  if (known && isRecent(known.at, MEMO_MS)) return known.root
  const root = rootAround(start) ?? rootAround(realPlace(start))
  if (rootOfSeen.size > MEMOS_MOST) rootOfSeen.clear()
  rootOfSeen.set(start, { at: Date.now(), root })
  return root
}

function rootAround(start: string): string | null {
  let folder = start
  for (let up = 0; up < FOLDERS_UP; up++) {
    if (hasDot(folder)) {
      // As the list spells it: an agent may spell its folder in other letters.
      const record = projectOf(projectsNow(), folder)
      return record?.vaultAt ? record.path : null
    }
    const parent = dirname(folder)
    if (parent === folder) return null
    folder = parent
  }
  return null
}
