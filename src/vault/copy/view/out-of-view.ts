import { createHash } from 'node:crypto'
import { existsSync, rmdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { entriesOf, type SizeOnDisk, sizeOnDisk, statAt } from '../../../base/files-and-folders.ts'
import { readFields } from '../../../base/json-file.ts'
import { fewAtATime, inSteps } from '../../../base/pause.ts'
import { removeWhole } from '../../../base/remove-whole.ts'
import { replaceFile } from '../../../base/replace-file.ts'
import { DONE, STOPPED_BY_FILES } from '../../engine/output/sync-output.ts'
import { withPathList } from '../../engine/path-args.ts'
import { DOT } from '../../engine/vault-paths.ts'
import { readPosition, readPositionNow, UNREAD_POSITION } from '../../history/position.ts'
import { viewRulesOf, viewVerdict } from '../../history/view-rules-file.ts'
import { madeAgainTest } from '../../never-share/is-never-shared.ts'
import { neverShareLines } from '../../never-share/never-share-list.ts'
import type { ViewMode } from '../../rules/view-lines.ts'
import { compileView, inViewUnder, type ViewRule, viewGlobTest } from '../../rules/view-matcher.ts'
import { savedHashes } from '../files/file-hashes.ts'
import { fileStamp, replaceUnedited } from '../files/put-in-place.ts'
import { walkEntering } from './entering-view.ts'
import { uneditedSince } from './narrowed.ts'
import { viewSyncDry, viewSyncRefusal } from './view-judgement.ts'

const FILES_AT_ONCE = 16

type ViewDrift = { ok: boolean; mode: ViewMode; stillOnDisk: string[]; error?: string }

/** Top-level names that are out of the copy's view and still on disk. */
export function viewDrift(root: string): ViewDrift {
  const view = viewRulesOf(root)
  if (!view.ok) return { ok: false, mode: 'whole', stillOnDisk: [], ...errorOf(view) }
  if (view.mode === 'whole') return { ok: true, mode: 'whole', stillOnDisk: [] }
  const rules = compileView(view.rules)
  const putBacks = rules.filter(rule => rule.negated)
  const stillOnDisk = topLevel(root).filter(name => {
    const isDir = isFolder(join(root, name))
    return !inViewUnder(rules, name, isDir) && !(isDir && putBacks.some(rule => reachesUnder(rule, name.toLowerCase())))
  })
  return { ok: true, mode: view.mode, stillOnDisk }
}

type ViewUnmatched = { ok: boolean; unmatched: string[]; allKeepsUnmatched: boolean; error?: string }

/** Paths that the view names and that do not exist: a list that keeps none of its paths keeps nothing. */
export function viewUnmatched(root: string): ViewUnmatched {
  const view = viewRulesOf(root)
  if (!view.ok) return { ok: false, unmatched: [], allKeepsUnmatched: false, ...errorOf(view) }
  const named = view.entries.filter(
    ({ path, line }) => !/[*?[{]/.test(path) && (/^!?\//.test(line) || path.includes('/')),
  )
  const isAbsent = (entry: { path: string }) => !existsSync(join(root, entry.path))
  const kept = named.filter(entry => entry.inView)
  return {
    ok: true,
    unmatched: named.filter(isAbsent).map(entry => entry.path),
    allKeepsUnmatched: view.mode === 'keep' && kept.length > 0 && kept.every(isAbsent),
  }
}

type Pruned = {
  ok: boolean
  mode: ViewMode
  entries: ({ name: string } & SizeOnDisk)[]
  bytes: number
  /** Whether deletion was asked for. */
  deleted: boolean
  failed: string[]
  /** What no save holds; it stays, whatever is deleted around it. */
  unsaved: string[]
  error?: string
  code?: string
}

/** Weighs what a narrower view left on disk and, with `yes`, deletes what could be had again. */
export async function pruneOutOfView(root: string, yes = false): Promise<Pruned> {
  const drift = viewDrift(root)
  const nothing = { entries: [], bytes: 0, deleted: false, failed: [], unsaved: [] }
  if (!drift.ok) return { ok: false, mode: 'whole', ...nothing, ...errorOf(drift) }
  if (drift.stillOnDisk.length === 0) return { ok: true, mode: drift.mode, ...nothing, deleted: yes }
  const seen = new Map<string, string>()
  const outside = await unsavedOutside(root, seen)
  if (!outside.ok) return { ...nothing, mode: drift.mode, ...outside }
  const topOf = (path: string) => path.split('/', 1)[0] ?? ''
  const unsaved = outside.unsaved.filter(path => drift.stillOnDisk.includes(topOf(path)))
  const replaceable = new Set(outside.replaceable.map(topOf))
  // Where all that lies in a folder is in no save, nothing of it can go.
  const canGo = drift.stillOnDisk.filter(name => replaceable.has(name) || !unsaved.some(path => topOf(path) === name))
  const entries = canGo.map(name => ({ name, ...sizeOnDisk(join(root, name)) }))
  const bytes = entries.reduce((sum, entry) => sum + entry.bytes, 0)
  const answer: Pruned = { ok: true, mode: drift.mode, entries, bytes, deleted: yes, failed: [], unsaved }
  if (!yes) return answer
  for (const { name, isDir } of entries) {
    // The view may have changed since it was read.
    const verdict = viewVerdict(root, name, isDir)
    if (!verdict.ok || verdict.inView) continue
    const isBelow = (path: string) => path === name || path.startsWith(`${name}/`)
    const stayed = await removeFiles(root, outside.replaceable.filter(isBelow), seen)
    unsaved.push(...stayed.edited)
    if (isDir) dropEmptyTree(root, name, new Set(unsaved))
    if (stayed.failed || (!unsaved.some(isBelow) && existsSync(join(root, name)))) answer.failed.push(name)
  }
  return answer
}

/** Whether a put-back keeps something inside a folder at the top. */
function reachesUnder(rule: ViewRule, name: string): boolean {
  const [first = ''] = rule.glob.split('/', 1)
  if (rule.filename || first.includes('**') || first === name) return true
  return /[*?[{]/.test(first) && viewGlobTest(first)(name)
}

function topLevel(root: string): string[] {
  return entriesOf(root).flatMap(({ name }) => (name.startsWith('.') ? [] : [name]))
}

/** What cannot be examined counts as a folder, which is listed less readily. */
function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory()
  } catch {
    return true
  }
}

/** Deletes files, but for those that somebody has written to since they were `seen`. */
async function removeFiles(
  root: string,
  files: string[],
  seen: ReadonlyMap<string, string>,
): Promise<{ edited: string[]; failed: boolean }> {
  const edited: string[] = []
  let failed = false
  await inSteps(files, file => {
    const stamp = seen.get(file)
    if (stamp === undefined) return
    try {
      if (!replaceUnedited(root, null, join(root, file), stamp)) edited.push(file)
    } catch {
      failed = true
    }
  })
  // Links, and folders that can't be read, which programs make again.
  const others = files.filter(file => !seen.has(file))
  const areGone = await fewAtATime(others, FILES_AT_ONCE, file => isRemoved(join(root, file)))
  return { edited, failed: failed || !areGone.every(Boolean) }
}

/** Removes the folders in which nothing is left. A copy of another project may hold no more than its own empty folder. */
function dropEmptyTree(root: string, folder: string, staying: ReadonlySet<string>): void {
  if (staying.has(folder)) return
  const place = join(root, folder)
  for (const entry of entriesOf(place)) if (entry.isDirectory()) dropEmptyTree(root, `${folder}/${entry.name}`, staying)
  try {
    rmdirSync(place)
  } catch {
    // It holds something still.
  }
}

async function isRemoved(path: string): Promise<boolean> {
  try {
    await removeWhole(path)
    return !existsSync(path)
  } catch {
    return false
  }
}

function errorOf({ error }: { error?: string }): { error?: string } {
  return error ? { error } : {}
}

type Outside =
  | {
      ok: true
      /** Files that can go: a save holds them as they are, or programs make them again. */
      replaceable: string[]
      /** Files, links, and folders that are copies of other projects or can't be read: they exist nowhere else. */
      unsaved: string[]
    }
  | { ok: false; error: string; code?: string }

/**
 * What lies on disk out of the copy's view, which the engine tells nothing of, told apart by whether it could be had again.
 * `seen` takes up how the files looked before they were compared.
 */
export async function unsavedOutside(root: string, seen?: Map<string, string>): Promise<Outside> {
  const view = viewRulesOf(root)
  if (view.ok && view.mode === 'whole') return { ok: true, replaceable: [], unsaved: [] }
  const save = (await readPositionNow(root))?.revision
  if (!view.ok || !save) return { ok: false, error: `${UNREAD_POSITION}: nothing was deleted` }
  const walked = await walkEntering(root, { from: compileView(view.rules), to: [] })
  const { files, copies, capped } = walked
  if (seen) await inSteps(files, file => void seen.set(file, fileStamp(join(root, file))))
  if (capped) return { ok: false, error: 'too many files lie out of view to tell which of them are saved' }
  const isMade = madeAgainTest(root)
  const unsavable = walked.unsavable.filter(path => !isMade(path, false))
  if (files.length === 0) return { ok: true, replaceable: [], unsaved: [...copies, ...unsavable].sort() }
  // The engine knows without reading them which files differ from the save.
  const whole = await withPathList([], file => viewSyncDry(root, save, file))
  if (whole.status !== DONE && whole.status !== STOPPED_BY_FILES) return { ok: false, ...viewSyncRefusal(whole) }
  const held = await savedHashes(root, undefined, files)
  if (!held) return { ok: false, error: 'could not read which files the save holds: nothing was deleted' }
  const edited = new Set(whole.inTheWay.map(path => path.toLowerCase()))
  const isAsSaved = (file: string) => held.has(file) && !edited.has(file.toLowerCase())
  const twins = sameButForCase(files)
  const open = files.filter(file => !twins.has(file) && !isAsSaved(file) && !isMade(file, false))
  const unedited = new Set(await uneditedSince(root, open))
  const unsaved = new Set([...twins, ...open.filter(file => !unedited.has(file))])
  const replaceable = [
    ...files.filter(file => !unsaved.has(file)),
    ...walked.unsavable.filter(path => isMade(path, false)),
  ]
  return { ok: true, replaceable, unsaved: [...copies, ...unsavable, ...unsaved].sort() }
}

/** Files whose names differ by letter case alone: the engine's answers don't tell them apart. */
function sameButForCase(files: string[]): Set<string> {
  const first = new Map<string, string>()
  const twins = new Set<string>()
  for (const file of files) {
    const other = first.get(file.toLowerCase())
    if (other === undefined) first.set(file.toLowerCase(), file)
    else twins.add(other).add(file)
  }
  return twins
}

/**
 * What lies out of the copy's view and exists nowhere else, for those who ask again and again: the engine compares all
 * files there, so its answer is kept until one of them, the save or the rules change. Empty when it can't be told.
 */
export async function outsideTold(root: string): Promise<string[]> {
  const view = viewRulesOf(root)
  if (!view.ok || view.mode === 'whole') return []
  const { files, ...others } = await walkEntering(root, { from: compileView(view.rules), to: [] })
  if (files.length + others.copies.length + others.unsavable.length === 0) return []
  const save = (await readPosition(root))?.revision
  const about = [save, view.rules, neverShareLines(root), others, files.map(file => [file, stampOf(join(root, file))])]
  const state = createHash('sha256').update(JSON.stringify(about)).digest('hex')
  const record = join(root, DOT, 'velloran-outside')
  const kept = readFields(record)
  if (kept.state === state && Array.isArray(kept.unsaved)) return kept.unsaved.map(String)
  const outside = await unsavedOutside(root)
  if (!outside.ok) return []
  try {
    replaceFile(record, JSON.stringify({ state, unsaved: outside.unsaved }), { flush: false })
  } catch {
    // It is told all the same, and worked out again next time.
  }
  return outside.unsaved
}

/** The system sets the last of these at every change, also where a program sets the time of the file itself. */
function stampOf(file: string): number[] {
  const found = statAt(file)
  return found ? [found.size, found.mtimeMs, found.ctimeMs] : []
}
