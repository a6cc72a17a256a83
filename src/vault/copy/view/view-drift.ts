import { existsSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { entriesOf } from '../../../base/files-and-folders.ts'
import { viewRulesOf } from '../../history/view-rules-file.ts'
import type { ViewMode } from '../../rules/view-lines.ts'
import { compileView, inViewUnder, type ViewRule, viewGlobTest } from '../../rules/view-matcher.ts'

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

type ViewDrift = { ok: boolean; mode: ViewMode; stillOnDisk: string[]; error?: string }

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

type ViewUnmatched = { ok: boolean; unmatched: string[]; allKeepsUnmatched: boolean; error?: string }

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

function errorOf({ error }: { error?: string }): { error?: string } {
  return error ? { error } : {}
}
