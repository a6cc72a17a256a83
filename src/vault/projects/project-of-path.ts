import { dirname, resolve, sep } from 'node:path'
import { isRecent } from '../../base/times.ts'
import { realPlace } from '../../install/path-key.ts'
import { hasDot } from '../engine/vault-paths.ts'
import { projectOf, projectsNow } from './projects-file.ts'

type PlaceInProject = { projectPath: string; rel: string }

/** The registered project that holds an absolute path, and the path inside it; the innermost project when several do. */
export function copyOfPath(path: string, platform: NodeJS.Platform = process.platform): PlaceInProject | null {
  const folded = (text: string) => (platform === 'win32' ? text.toLowerCase() : text)
  const target = resolve(path)
  const holders = projectsNow()
    .projects.map(project => ({ projectPath: project.path, prefix: resolve(project.path) + sep }))
    .filter(({ prefix }) => folded(target).startsWith(folded(prefix)))
    .sort((a, b) => b.prefix.length - a.prefix.length)
  const holder = holders[0]
  if (!holder) return null
  const rel = target.slice(holder.prefix.length).split(sep).join('/')
  return rel === '' ? null : { projectPath: holder.projectPath, rel }
}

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
