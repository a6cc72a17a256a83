import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { sizeOnDisk } from '../../../base/files-and-folders.ts'
import { kelm } from '../../engine/kelm.ts'
import { lastOutputLine } from '../../engine/output/output-lines.ts'
import { pathArg } from '../../engine/path-args.ts'
import { notOnDiskWords } from '../../history/not-on-this-disk.ts'
import { leftOutHere } from '../../history/position.ts'
import { projectStatusQuiet } from '../../history/project-status.ts'
import { viewRulesOf } from '../../history/view-rules-file.ts'
import { isPublished } from '../../projects/projects-file.ts'
import { isPlainPath, isWithin } from '../../rules/path-in-project.ts'
import {
  literalViewPath,
  looksLikeFolder,
  normalViewPath,
  type ViewListEntry,
  type ViewRules,
  viewLinesForEntries,
} from '../../rules/view-lines.ts'
import { compileView, inViewUnder } from '../../rules/view-matcher.ts'
import { kindsHere, pathKinds } from '../files/file-hashes.ts'
import { type SetAsideRun, setAsideWords } from '../files/set-aside.ts'
import { takenPlaceWords } from '../files/unsaved-edits.ts'
import { changeViewNow, viewInTurn } from './change-view.ts'
import type { ViewChange, ViewRefused } from './widen-view.ts'

type PathsGot =
  | {
      ok: true
      /** Paths on disk because of this call. */
      fetched: string[]
      /** Paths left alone because they have unsaved changes. */
      kept: string[]
      /** Paths that the copy's save does not hold. */
      missing: string[]
      note?: string
      written: number
      bytes: number
      setAside?: SetAsideRun
    }
  | (ViewRefused & { fetched?: string[] })

type Folders = ReadonlyMap<string, boolean>

/** Brings named paths into the copy. */
export function getPaths(root: string, paths: string[], yes = false): Promise<PathsGot> {
  return viewInTurn(root, () => getPathsNow(root, paths, yes))
}

async function getPathsNow(root: string, paths: string[], yes: boolean): Promise<PathsGot> {
  const asked = [...new Set(paths.map(path => normalViewPath(String(path).trim())))].filter(path => path !== '')
  if (asked.length === 0) return { ok: false, error: 'which paths?' }
  if (!asked.every(isPlainPath)) return { ok: false, error: 'name paths inside the project' }
  const view = viewRulesOf(root)
  if (!view.ok) return { ok: false, error: view.error ?? 'could not read the view' }
  const { inside, left, outside, folders } = await whereTheyLie(root, view, asked)
  const change = outside.length > 0 ? await changeViewNow(root, linesWith(view, outside, folders), { yes }) : undefined
  if (change?.ok === false) return change
  const isHere = (path: string) => existsSync(join(root, path))
  const kept = await unsavedAmong(root, inside.filter(isHere))
  const back = await bringAllBack(
    root,
    inside.filter(path => !isHere(path)),
  )
  const fetched = [...outside.filter(isHere), ...back.fetched]
  if (back.error !== undefined) return { ok: false, error: back.error, fetched }
  // A disk that folds letter case finds another file under such a name.
  const leftOut = await leftOutHere(root)
  const named = leftOut.filter(({ path }) => asked.includes(path))
  if (named.length === asked.length) return { ok: false, error: notOnDiskWords(named) }
  const away = [...left.filter(path => !isHere(path)), ...back.missing]
  const missing = away.filter(path => !leftOut.some(file => isWithin(file.path, path)))
  const came = fetched.filter(path => isHere(path) && !named.some(left => left.path === path))
  return {
    ok: true,
    fetched: came,
    kept,
    missing,
    note: noteOf(kept, missing, change),
    written: (change?.written ?? 0) + back.written,
    bytes: (change?.bytes ?? 0) + back.bytes,
    setAside: change?.setAside,
  }
}

/** Which paths the copy keeps already, which are left, and which of those can be taken in. */
async function whereTheyLie(root: string, view: ViewRules, asked: string[]) {
  const kinds = view.mode === 'whole' ? null : await pathKinds(root, asked)
  const folders: Folders = new Map([...kindsHere(root, asked), ...(kinds ?? [])])
  const rules = compileView(view.rules)
  const isInside = (path: string) => inViewUnder(rules, path, isFolder(path, folders))
  // A slip of the pen would stay among what the copy keeps. The disk may know a name by other letter cases.
  const known = kinds && new Set([...kinds.keys()].map(path => path.toLowerCase()))
  const isMeant = (path: string) => !known || known.has(path.toLowerCase()) || existsSync(join(root, path))
  const left = asked.filter(path => !isInside(path))
  return { inside: asked.filter(isInside), left, outside: left.filter(isMeant), folders }
}

type BroughtBack = { fetched: string[]; missing: string[]; written: number; bytes: number; error?: string }

async function bringAllBack(root: string, paths: string[]): Promise<BroughtBack> {
  const back: BroughtBack = { fetched: [], missing: [], written: 0, bytes: 0 }
  for (const path of paths) {
    const failure = await bringBack(root, path)
    if (failure === 'not in the save') back.missing.push(path)
    else if (failure !== undefined) return { ...back, error: failure }
    else {
      const { files, bytes } = sizeOnDisk(join(root, path))
      back.fetched.push(path)
      back.written += files
      back.bytes += bytes
    }
  }
  return back
}

function isFolder(path: string, folders: Folders): boolean {
  return folders.get(path) ?? looksLikeFolder(path)
}

/** The copy's rules with these paths in view. They are names, whatever characters they hold. */
function linesWith(view: ViewRules, paths: string[], folders: Folders): string[] {
  const added = paths.map(path => ({ path: literalViewPath(path), dir: isFolder(path, folders) }))
  if (!view.faithful) return [...view.rules, ...added.map(({ path, dir }) => `!/${path}${dir ? '/' : ''}`)]
  const entries = new Map<string, ViewListEntry>()
  for (const { path, inView, line } of view.entries)
    entries.set(path.toLowerCase(), { path, inView, dir: line.endsWith('/') })
  for (const { path, dir } of added) {
    // The save tells best whether it is a folder: an older list may have taken a file for one.
    const known = entries.get(path.toLowerCase())
    entries.set(path.toLowerCase(), { path: known?.path ?? path, dir, inView: true })
  }
  const list = [...entries.values()]
  return view.mode === 'exclude' && list.every(entry => entry.inView) ? [] : viewLinesForEntries(view.mode, list)
}

/** The paths at which, or beneath which, something is not saved; all of them when that cannot be read. */
async function unsavedAmong(root: string, paths: string[]): Promise<string[]> {
  if (paths.length === 0) return []
  const status = await projectStatusQuiet(root)
  if (!status.ok) return paths
  return paths.filter(path => status.files.some(({ rel }) => isWithin(rel, path)))
}

/** Fetches a path in view that is missing on disk. Answers why that failed, if it did. */
async function bringBack(root: string, path: string): Promise<string | undefined> {
  const inTheWay = takenPlaceWords(root, path)
  if (inTheWay) return inTheWay
  const run = await kelm(root, ['reset', pathArg(path)], { offline: !isPublished(root) })
  if (run.ok) return undefined
  if ((await pathKinds(root, [path]))?.size === 0) return 'not in the save'
  return lastOutputLine(run.out, 300) ?? `${path} could not be fetched`
}

function noteOf(kept: string[], missing: string[], change: Extract<ViewChange, { ok: true }> | undefined): string {
  const parts: string[] = []
  if (kept.length > 0) {
    const [have, were, are] = kept.length > 1 ? ['have', 'they were', 'they are'] : ['has', 'it was', 'it is']
    parts.push(
      `${kept.join(', ')} ${have} changes not saved here, so ${were} left as ${are}: save first, then ask again`,
    )
  }
  if (missing.length > 0)
    parts.push(`${missing.join(', ')} ${missing.length > 1 ? 'are' : 'is'} not in the save this copy is on`)
  if (change?.setAside) parts.push(setAsideWords(change.setAside))
  if (change?.note) parts.push(change.note)
  return parts.join('; ')
}
