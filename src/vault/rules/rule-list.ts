import { SLASHES_AT_END } from '../../base/text-ends.ts'
import { compileGlob, type Glob, globMatches } from './never-share-glob.ts'

/** Whether the last rule that matches a path, or a folder above it, keeps it out. */
export function lastRuleTest(lines: readonly string[]): (path: string, isFolder: boolean) => boolean {
  const rules = lines.map(parseRule)
  const lastOf = rulesByShape(rules)
  const ofFolder = new Map<string, number>()

  function lastOfFolder(folder: string): number {
    const known = ofFolder.get(folder)
    if (known !== undefined) return known
    const last = lastWithAbove(folder, true)
    if (ofFolder.size >= FOLDERS_REMEMBERED) ofFolder.clear()
    ofFolder.set(folder, last)
    return last
  }
  function lastWithAbove(path: string, isFolder: boolean): number {
    const slash = path.lastIndexOf('/')
    const above = slash < 0 ? NONE : lastOfFolder(path.slice(0, slash))
    return Math.max(above, lastOf(path, path.slice(slash + 1), isFolder))
  }

  return (path, isFolder) => {
    const last = lastWithAbove(withoutEmptyParts(path).normalize().toLowerCase(), isFolder)
    return last !== NONE && rules[last]?.keepsOut === true
  }
}

const NONE = -1
const FOLDERS_REMEMBERED = 50_000

function withoutEmptyParts(path: string): string {
  const tidy = !path.startsWith('/') && !path.endsWith('/') && !path.includes('//')
  return tidy ? path : path.split('/').filter(Boolean).join('/')
}

type Rule = {
  keepsOut: boolean
  foldersOnly: boolean
  /** A glob over one name at any depth, or over the path from the project's root. */
  of: 'name' | 'path'
  glob: string
}

function parseRule(line: string): Rule {
  const keepsOut = !line.startsWith('!')
  // One letter may be written as one character, or as macOS does, as two.
  const written = (keepsOut ? line : line.slice(1)).normalize()
  const body = written.replace(SLASHES_AT_END, '').toLowerCase()
  const foldersOnly = written.endsWith('/')
  const anchored = body.includes('/')
  const fromRoot = anchored ? body.replace(/^\//, '') : `**/${body}`
  const name = fromRoot.replace(/^(\*\*\/)+/, '')
  const anyDepth = fromRoot.length > name.length && !name.includes('/') && !name.includes('**')
  return { keepsOut, foldersOnly, of: anyDepth ? 'name' : 'path', glob: anyDepth ? name : fromRoot }
}

/**
 * Finds the last rule that matches one path itself. Plain names and paths are looked up; of the globs only those are
 * tried that end, or begin, with the path's own letter.
 */
function rulesByShape(rules: readonly Rule[]): (path: string, name: string, isFolder: boolean) => number {
  const names = new Map<string, LastRules>()
  const paths = new Map<string, LastRules>()
  const byLastLetter = new Map<string, GlobRule[]>()
  const byFirstLetter = new Map<string, GlobRule[]>()
  const anyLetter: GlobRule[] = []

  // The last rule comes first in each group.
  for (const [at, rule] of rules.toReversed().entries()) {
    const index = rules.length - 1 - at
    if (rule.glob === '') continue
    if (!/[*?]/.test(rule.glob)) {
      noteLast(rule.of === 'name' ? names : paths, rule, index)
      continue
    }
    const glob = { ...rule, ...compileGlob(rule.glob), index }
    if (glob.tail !== '') addTo(byLastLetter, glob.tail.slice(-1), glob)
    else if (glob.head !== '') addTo(byFirstLetter, glob.head.slice(0, 1), glob)
    else anyLetter.push(glob)
  }

  return (path, name, isFolder) => {
    const kind = isFolder ? 'folder' : 'file'
    let last = Math.max(names.get(name)?.[kind] ?? NONE, paths.get(path)?.[kind] ?? NONE)
    const look = (globs: readonly GlobRule[] | undefined) => {
      for (const one of globs ?? []) {
        if (one.index < last) return
        if (one.foldersOnly && !isFolder) continue
        if (globMatches(one, one.of === 'name' ? name : path)) last = one.index
      }
    }
    look(byLastLetter.get(name.slice(-1)))
    look(byFirstLetter.get(name.slice(0, 1)))
    look(byFirstLetter.get(path.slice(0, 1)))
    look(anyLetter)
    return last
  }
}

type GlobRule = Rule & Glob & { index: number }

/** The last rule that names something, when it is a file and when it is a folder. */
type LastRules = { file: number; folder: number }

function noteLast(table: Map<string, LastRules>, { glob, foldersOnly }: Rule, index: number): void {
  const later = table.get(glob) ?? { file: NONE, folder: NONE }
  table.set(glob, {
    file: foldersOnly ? later.file : Math.max(later.file, index),
    folder: Math.max(later.folder, index),
  })
}

function addTo(groups: Map<string, GlobRule[]>, letter: string, rule: GlobRule): void {
  const group = groups.get(letter)
  if (group) group.push(rule)
  else groups.set(letter, [rule])
}
