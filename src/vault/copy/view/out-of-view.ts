import { existsSync, statSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { dropEmptyFolders } from '../../../base/drop-empty-folders.ts'
import { fewAtATime } from '../../../base/few-at-a-time.ts'
import { entriesOf } from '../../../base/folder-entries.ts'
import { removeWhole } from '../../../base/remove-whole.ts'
import { type SizeOnDisk, sizeOnDisk } from '../../downloads/size-on-disk.ts'
import { viewRulesOf, viewVerdict } from '../../history/view-rules-file.ts'
import type { ViewMode } from '../../rules/view-lines.ts'
import { compileView, inViewUnder, type ViewRule, viewGlobToRegExp } from '../../rules/view-matcher.ts'
import { unsavedOutside } from './unsaved-outside.ts'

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
  const outside = await unsavedOutside(root)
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
    const isGone = unsaved.some(isBelow)
      ? await removeFiles(root, outside.replaceable.filter(isBelow))
      : await isRemoved(join(root, name))
    if (!isGone) answer.failed.push(name)
  }
  return answer
}

/** Whether a put-back keeps something inside a folder at the top. */
function reachesUnder(rule: ViewRule, name: string): boolean {
  const [first = ''] = rule.glob.split('/', 1)
  if (rule.filename || first.includes('**') || first === name) return true
  return /[*?[{]/.test(first) && viewGlobToRegExp(first).test(name)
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

/** Deletes files and the folders that this empties. */
async function removeFiles(copy: string, files: string[]): Promise<boolean> {
  const areGone = await fewAtATime(files, FILES_AT_ONCE, file => isRemoved(join(copy, file)))
  const root = resolve(copy)
  for (const file of files) dropEmptyFolders(root, dirname(join(root, file)))
  return areGone.every(Boolean)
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
