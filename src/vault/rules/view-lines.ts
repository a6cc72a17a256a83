import { foldersAbove } from '../../base/files-and-folders.ts'
import { SLASHES_AROUND } from '../../base/texts.ts'
import { isPlainPath } from './path-in-project.ts'

// The lines of a copy's view file: a plain line leaves out what it names, a line beginning with "!" puts it back.

export type ViewMode = 'whole' | 'keep' | 'exclude'

/** One named rule of a view. */
type ViewEntry = { path: string; inView: boolean; line: string }

export type ViewRules = {
  ok: boolean
  /** Every non-blank line as written, comments included. */
  rules: string[]
  entries: ViewEntry[]
  /** What the list is about: the paths kept in `keep` mode, the paths left out in `exclude` mode. */
  paths: string[]
  mode: ViewMode
  exists: boolean
  /** The file says no more than a list of paths can say. */
  faithful: boolean
  error?: string
}

const MOST_LINES = 2000
const TOO_MANY =
  'a copy can name at most 2,000 files and folders to keep or leave out: name folders in place of their files'
const PUT_BACKS_ALONE =
  'a list of things to keep needs `**` first, or kelm reads it as no filter at all and takes everything'

/** The view of a copy that has no view file. */
export function wholeView(): ViewRules {
  return { ok: true, rules: [], entries: [], paths: [], mode: 'whole', exists: false, faithful: true }
}

/** Reads the text of a view file. */
export function readViewText(text: string): ViewRules {
  const rules = text.split(/\r?\n/).filter(line => line.trim() !== '')
  const meaning = rules.map(line => line.trim()).filter(line => !line.startsWith('#'))
  if (meaning.length === 0) return { ...wholeView(), rules, exists: true }
  const mode = meaning.some(isEverything) ? 'keep' : 'exclude'
  const entries = meaning
    .filter(line => !isEverything(line))
    .map(line => ({ path: withoutEdgeSlashes(line.replace(/^!/, '')), inView: line.startsWith('!'), line }))
    .filter(entry => entry.path !== '')
  const listed = entries.filter(entry => entry.inView === (mode === 'keep'))
  return {
    ok: true,
    rules,
    entries,
    paths: listed.map(entry => entry.path),
    mode,
    exists: true,
    faithful: isFaithful(mode, entries, meaning, rules.some(isOurNote)),
  }
}

/** The lines to write, or why they must not be written. */
export function cleanViewRules(lines: string[]): { ok: true; cleaned: string[] } | { ok: false; error: string } {
  const cleaned = lines.map(line => String(line).trim()).filter(line => line !== '')
  // Cut off, the last ones would take files out of the view that nobody named.
  if (cleaned.length > MOST_LINES) return { ok: false, error: TOO_MANY }
  const meaning = cleaned.filter(line => !line.startsWith('#'))
  if (meaning.length > 0 && meaning.every(line => line.startsWith('!'))) return { ok: false, error: PUT_BACKS_ALONE }
  return { ok: true, cleaned }
}

/** The text of a view that keeps only these folders and files, whose names are taken as they stand. */
export function viewRulesFor(entries: { path: string; dir?: boolean }[]): string {
  const lines = [
    '# Written by Velloran from the folders you ticked.',
    '# Read the way .quarnignore is: every line excludes, ! puts one back.',
    '**',
  ]
  for (const entry of entries) {
    const path = normalViewPath(entry.path)
    if (isPlainPath(path)) lines.push(`!/${literalViewPath(path)}${entry.dir === true ? '/' : ''}`)
  }
  return `${lines.join('\n')}\n`
}

type ViewItem = string | { path: string; dir?: boolean }

/** A whole new list, in the order given. */
export function viewLinesFor(mode: ViewMode, items: ViewItem[]): string[] {
  if (mode === 'whole') return []
  const lines = heading(mode)
  const seen = new Set<string>()
  for (const item of items) {
    const given = typeof item === 'string' ? { path: item } : item
    const path = normalViewPath(given.path)
    if (!isPlainPath(path) || seen.has(path)) continue
    seen.add(path)
    const folder = given.dir ?? (/[/\\]$/.test(given.path.trim()) || looksLikeFolder(path))
    lines.push(`${mode === 'keep' ? '!/' : '/'}${path}${folder ? '/' : ''}`)
  }
  return lines
}

export type ViewListEntry = { path: string; inView: boolean; dir?: boolean }

/** A whole new list in which each entry says whether it is in view; outer folders come first. */
export function viewLinesForEntries(mode: ViewMode, entries: ViewListEntry[]): string[] {
  if (mode === 'whole') return []
  const kept = new Map<string, ViewListEntry>()
  for (const entry of entries) {
    const path = normalViewPath(entry.path)
    if (isPlainPath(path) && !kept.has(path)) kept.set(path, { ...entry, path })
  }
  const ordered = [...kept.values()].sort((a, b) => byDepthThenName(a.path, b.path))
  const lines = ordered.map(entry => {
    const folder = entry.dir ?? looksLikeFolder(entry.path)
    return `${entry.inView ? '!/' : '/'}${entry.path}${folder ? '/' : ''}`
  })
  return [...heading(mode), ...lines]
}

/** Edits an existing list by name, leaving every other line as it stands. `folders` tells which names are folders. */
export function editedViewLines(
  view: ViewRules,
  change: { add?: string[] | undefined; remove?: string[] | undefined },
  folders: ReadonlyMap<string, boolean> = new Map(),
): { ok: true; lines: string[]; mode: ViewMode } | { ok: false; error: string } {
  if (!view.ok) return { ok: false, error: view.error ?? 'could not read the view' }
  if (view.mode === 'whole')
    return { ok: false, error: 'this copy takes in the whole project, so there is no list to edit yet' }
  const removed = new Set((change.remove ?? []).map(bare))
  const lines = view.rules.filter(line => !(isNamedRule(line) && removed.has(bare(line.trim()))))
  const inView = new Map(view.entries.map(entry => [entry.path, entry.inView]))
  for (const given of change.add ?? []) {
    const name = bare(given.trim())
    const listed = inView.get(name)
    if (!isPlainPath(name) || (listed === true && view.mode === 'keep')) continue
    if (listed !== undefined) {
      const old = lines.findIndex(line => isNamedRule(line) && bare(line.trim()) === name)
      if (old >= 0) lines.splice(old, 1)
    }
    const folder = folders.get(name) ?? (/[/\\]$/.test(given.trim()) || looksLikeFolder(name))
    lines.push(`${view.mode === 'keep' ? '!/' : '/'}${name}${folder ? '/' : ''}`)
    inView.set(name, view.mode === 'keep')
  }
  return { ok: true, lines, mode: view.mode }
}

/** The lines that count. Two views with equal meaning are the same view. */
export function viewMeaning(lines: string[]): string[] {
  return lines
    .map(line => line.trim())
    .filter(line => line !== '' && !line.startsWith('#'))
    .map(line => (line === '/**' ? '**' : line))
}

/** Whether a meaningful line names a plain path. A bare name is not one: it matches at any depth. */
export function explicitRule(line: string): boolean {
  const rule = line.startsWith('!') ? line.slice(1) : line
  if (isEverything(rule)) return true
  if (rule === '' || /[*?[{]/.test(rule)) return false
  return rule.startsWith('/') || rule.replace(/\/$/, '').includes('/')
}

/** The paths that meaningful lines name, in lower case. */
export function rulePathsOf(lines: string[]): { path: string; dir: boolean }[] {
  return lines
    .map(line => (line.startsWith('!') ? line.slice(1) : line))
    .filter(rule => !isEverything(rule))
    .map(rule => ({ path: withoutEdgeSlashes(rule).toLowerCase(), dir: rule.endsWith('/') }))
    .filter(rule => rule.path !== '')
}

/** Slashes forward and none at the edges. */
export function normalViewPath(path: string): string {
  return withoutEdgeSlashes(path.replaceAll('\\', '/'))
}

/** A path whose own characters cannot act as a pattern or end the line: each becomes "?", which matches it too. */
export function literalViewPath(path: string): string {
  return path.replace(/[[\]{}*?\r\n]|\s$/g, '?')
}

/** A last segment without a dot is taken for a folder. */
export function looksLikeFolder(path: string): boolean {
  return !path.slice(path.lastIndexOf('/') + 1).includes('.')
}

export function byDepthThenName(a: string, b: string): number {
  return a.split('/').length - b.split('/').length || a.localeCompare(b)
}

function heading(mode: 'keep' | 'exclude'): string[] {
  const first = '# Written by Velloran. Lines exclude; a leading ! puts one back.'
  return mode === 'keep'
    ? [first, '# Keep-only: everything is excluded, then these are added back.', '**']
    : [first, '# Exclude-these: everything arrives except these.']
}

/** The first comment of every list that this program writes begins so. */
function isOurNote(line: string): boolean {
  return line.startsWith('# Written by Velloran')
}

/** In a list of ours the copy's save told which names are folders; in any other the name has to tell it. */
function isFaithful(mode: 'keep' | 'exclude', entries: ViewEntry[], meaning: string[], isOurs: boolean): boolean {
  const listed = viewLinesForEntries(
    mode,
    entries.map(({ path, inView }) => ({ path, inView })),
  )
  const compared = (line: string) => (isOurs ? line.replace(/\/$/, '') : line)
  const wanted = listed.filter(line => !line.startsWith('#')).map(compared)
  const written = meaning.map(compared)
  if (wanted.length !== written.length) return false
  wanted.sort()
  written.sort()
  // A path inside another one of the same list says nothing more, wherever it stands.
  const isOneList = isOurs && entries.every(({ inView }) => inView === (mode === 'keep'))
  return wanted.every((line, at) => line === written[at]) && (isOneList || !innerBeforeOuter(entries))
}

function innerBeforeOuter(entries: ViewEntry[]): boolean {
  const before = new Set<string>()
  for (const { path } of entries) {
    if (before.has(path)) return true
    for (const folder of foldersAbove(path)) before.add(folder)
  }
  return false
}

function isNamedRule(line: string): boolean {
  const rule = line.trim()
  return rule !== '' && !rule.startsWith('#') && !isEverything(rule)
}

function isEverything(rule: string): boolean {
  return rule === '**' || rule === '/**'
}

function bare(line: string): string {
  return withoutEdgeSlashes(line.replaceAll('\\', '/').replace(/^!/, ''))
}

function withoutEdgeSlashes(text: string): string {
  return text.replace(SLASHES_AROUND, '')
}
