import { join } from 'node:path'
import { entriesRead, foldersAbove } from '../../../base/files-and-folders.ts'
import { pause } from '../../../base/pause.ts'
import { PROBE_CHILD, stepView, VIEW_START, type ViewRule, type ViewState } from '../../rules/view-matcher.ts'

/**
 * The files on disk that the old view leaves out and the new one keeps. Links are not followed. `scope`
 * holds every path that a rule names, when all rules name plain paths: folders with none inside are decided whole.
 */
export async function walkEntering(root: string, views: ViewPair, scope?: string[]): Promise<Entering> {
  const found: Entering = { files: [], copies: [], unsavable: [], capped: false }
  const named = scope && new Set(scope.flatMap(foldersAbove))
  const folders: Folder[] = [{ rel: '', depth: 0, states: { from: VIEW_START, to: VIEW_START } }]
  let seen = 0
  while (folders.length > 0) {
    await pause()
    const folder = folders.pop() as Folder
    const entries = entriesRead(join(root, folder.rel))
    if (!entries) {
      found.unsavable.push(folder.rel)
      continue
    }
    if (folder.rel !== '' && entries.some(entry => entry.isDirectory() && entry.name.toLowerCase() === '.quarn')) {
      found.copies.push(folder.rel)
      continue
    }
    for (const entry of entries) {
      if (++seen > MOST_ENTRIES) return { ...found, capped: true }
      const rel = folder.rel === '' ? entry.name : `${folder.rel}/${entry.name}`
      if (entry.isDirectory()) {
        if (NEVER_ENTERED.has(entry.name.toLowerCase())) continue
        const next = entering(folder, rel, entry.name, views, named)
        if (next) folders.push(next)
      } else if (entry.isFile() || entry.isSymbolicLink()) {
        const states = folder.states && step(folder.states, folder.depth, rel, entry.name, false, views)
        if (!states || enters(states)) (entry.isFile() ? found.files : found.unsavable).push(rel)
      }
    }
  }
  return found
}

type ViewPair = { from: ViewRule[]; to: ViewRule[] }

type Entering = {
  files: string[]
  /** Folders that are copies of projects of their own; what lies in them is not looked at. */
  copies: string[]
  /** Links, and folders that can't be read. */
  unsavable: string[]
  /** Not every file could be looked at. */
  capped: boolean
}

/** A folder on the way: the state of both views there, or none when all of it enters. */
type Folder = { rel: string; depth: number; states?: States }

type States = { from: ViewState; to: ViewState }

const MOST_ENTRIES = 1_000_000

const NEVER_ENTERED = new Set(['.quarn', '.kelm'])

/** How to go on into a folder; nothing when no file in it enters. */
function entering(
  parent: Folder,
  rel: string,
  name: string,
  views: ViewPair,
  named: Set<string> | undefined,
): Folder | undefined {
  const depth = parent.depth + 1
  if (!parent.states) return { rel, depth }
  const states = step(parent.states, parent.depth, rel, name, true, views)
  if (!named || named.has(rel.toLowerCase())) return { rel, depth, states }
  // No rule names anything inside, so all of it is decided alike.
  const child = step(states, depth, `${rel}/${PROBE_CHILD}`, PROBE_CHILD, false, views)
  return enters(child) ? { rel, depth } : undefined
}

function step(parent: States, depth: number, rel: string, name: string, isDir: boolean, views: ViewPair): States {
  const at = [rel.toLowerCase(), name.toLowerCase(), isDir, depth + 1] as const
  return { from: stepView(views.from, parent.from, ...at), to: stepView(views.to, parent.to, ...at) }
}

function enters({ from, to }: States): boolean {
  return from.excluded && !to.excluded
}
