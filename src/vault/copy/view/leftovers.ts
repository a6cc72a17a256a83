import { type Dirent, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { explicitRule, rulePathsOf } from '../../rules/view-lines.ts'
import {
  compileViewLines,
  PROBE_CHILD,
  stepView,
  VIEW_START,
  type ViewRule,
  type ViewState,
} from '../../rules/view-matcher.ts'
import { readNarrowed } from './narrowed-record.ts'
import { diskHashes, savedHashes } from './saved-files.ts'

const MOST_ENTRIES = 1_000_000
const NEVER_ENTERED = new Set(['.quarn', '.kelm'])

/** `capped` tells that not every file could be looked at. */
export type Leftovers = { files: string[]; capped: boolean }

/**
 * Files that an earlier narrowing left on disk where a widening brings files in, and that the copy's current save no
 * longer holds. They were left behind and not edited: their content is that of a save at which the view was narrowed.
 */
export async function staleLeftovers(copy: string, oldMeaning: string[], newMeaning: string[]): Promise<Leftovers> {
  const narrowed = readNarrowed(copy)
  if (narrowed.length === 0) return { files: [], capped: false }
  const lines = [...oldMeaning, ...newMeaning]
  const scope = lines.every(explicitRule) ? rulePathsOf(lines).map(rule => rule.path) : undefined
  const views = { from: compileViewLines(oldMeaning), to: compileViewLines(newMeaning) }
  const { files, capped } = walkEntering(copy, views, scope)
  if (files.length === 0) return { files, capped }
  const held = await savedHashes(copy, undefined, files)
  // Without the save's word every file would pass for one that it lacks.
  if (!held) return { files: [], capped: true }
  let candidates = files.filter(file => !held.has(file.toLowerCase()))
  const onDisk = await diskHashes(copy, candidates)
  const stale: string[] = []
  for (const save of narrowed.reverse()) {
    if (candidates.length === 0) break
    const hashes = await savedHashes(copy, save, candidates)
    const isUnedited = (file: string) => {
      const hash = hashes?.get(file.toLowerCase())
      return hash !== undefined && hash === onDisk.get(file.toLowerCase())
    }
    stale.push(...candidates.filter(isUnedited))
    candidates = candidates.filter(file => !isUnedited(file))
  }
  return { files: stale.sort(), capped }
}

export type ViewPair = { from: ViewRule[]; to: ViewRule[] }

/** A folder on the way: the state of both views there, or none when all of it enters. */
type Folder = { rel: string; depth: number; states?: { from: ViewState; to: ViewState } }

/** The files on disk that the old view leaves out and the new one keeps. Links are neither listed nor followed. */
function walkEntering(copy: string, views: ViewPair, scope?: string[], most = MOST_ENTRIES): Leftovers {
  const files: string[] = []
  const folders: Folder[] = [{ rel: '', depth: 0, states: { from: VIEW_START, to: VIEW_START } }]
  let seen = 0
  for (let folder = folders.pop(); folder; folder = folders.pop()) {
    const entries = entriesOf(join(copy, folder.rel))
    if (folder.rel !== '' && entries.some(entry => entry.isDirectory() && entry.name.toLowerCase() === '.quarn'))
      continue
    for (const entry of entries) {
      if (++seen > most) return { files, capped: true }
      const rel = folder.rel === '' ? entry.name : `${folder.rel}/${entry.name}`
      if (entry.isDirectory()) {
        if (NEVER_ENTERED.has(entry.name.toLowerCase())) continue
        const next = entering(folder, rel, entry.name, views, scope)
        if (next) folders.push(next)
      } else if (entry.isFile()) {
        const states = folder.states && step(folder, rel, entry.name, false, views)
        if (!states || enters(states)) files.push(rel)
      }
    }
  }
  return { files, capped: false }
}

/** How to go on into a folder; nothing when no file in it enters. */
function entering(
  parent: Folder,
  rel: string,
  name: string,
  views: ViewPair,
  scope: string[] | undefined,
): Folder | undefined {
  const depth = parent.depth + 1
  if (!parent.states) return { rel, depth }
  const folder: Folder = { rel, depth, states: step(parent, rel, name, true, views) }
  const inside = `${rel.toLowerCase()}/`
  if (!scope || scope.some(path => path.startsWith(inside))) return folder
  // No rule names anything inside, so all of it is decided alike.
  const child = step(folder, inside + PROBE_CHILD, PROBE_CHILD, false, views)
  return enters(child) ? { rel, depth } : undefined
}

type States = { from: ViewState; to: ViewState }

function step(folder: Folder, rel: string, name: string, isDir: boolean, views: ViewPair): States {
  const states = folder.states ?? { from: VIEW_START, to: VIEW_START }
  const at = [rel.toLowerCase(), name.toLowerCase(), isDir, folder.depth + 1] as const
  return { from: stepView(views.from, states.from, ...at), to: stepView(views.to, states.to, ...at) }
}

function enters({ from, to }: States): boolean {
  return from.excluded && !to.excluded
}

function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch {
    return []
  }
}
