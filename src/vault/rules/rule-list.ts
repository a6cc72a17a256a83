import { compileGlob, type Glob, globMatches } from './glob-match.ts'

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
    const last = lastWithAbove(withoutEmptyParts(path).toLowerCase(), isFolder)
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
  const written = keepsOut ? line : line.slice(1)
  const body = written.replace(/\/+$/, '').toLowerCase()
  const foldersOnly = body.length < written.length
  const anchored = body.includes('/')
  const fromRoot = anchored ? body.replace(/^\//, '') : `**/${body}`
  const name = fromRoot.replace(/^(\*\*\/)+/, '')
  const anyDepth = fromRoot.length > name.length && !name.includes('/') && !name.includes('**')
  return { keepsOut, foldersOnly, of: anyDepth ? 'name' : 'path', glob: anyDepth ? name : fromRoot }
}

/**
 * Finds the last rule that matches one path itself. Most rules are plain names, plain paths or endings ("*.log"),
 * which are looked up; only the others are tried one by one, the last first.
 */
function rulesByShape(rules: readonly Rule[]): (path: string, name: string, isFolder: boolean) => number {
  const names = new Map<string, LastRules>()
  const paths = new Map<string, LastRules>()
  const endingsByLastLetter = new Map<string, Map<string, LastRules>>()
  const globs: (Rule & { compiled: Glob; index: number })[] = []

  for (const [index, rule] of rules.entries()) {
    const { glob, of } = rule
    const ending = of === 'name' && /^\*[^*?]+$/.test(glob) ? glob.slice(1) : ''
    if (glob === '') continue
    if (!/[*?]/.test(glob)) setLast(of === 'name' ? names : paths, glob, rule, index)
    else if (ending === '') globs.push({ ...rule, compiled: compileGlob(glob), index })
    else {
      const letter = ending.slice(-1)
      const endings = endingsByLastLetter.get(letter) ?? new Map<string, LastRules>()
      endingsByLastLetter.set(letter, endings)
      setLast(endings, ending, rule, index)
    }
  }
  globs.reverse()

  return (path, name, isFolder) => {
    const kind = isFolder ? 'folder' : 'file'
    let last = Math.max(names.get(name)?.[kind] ?? NONE, paths.get(path)?.[kind] ?? NONE)
    for (const [ending, rule] of endingsByLastLetter.get(name.slice(-1)) ?? []) {
      if (rule[kind] > last && name.endsWith(ending)) last = rule[kind]
    }
    for (const one of globs) {
      if (one.index < last) break
      if (one.foldersOnly && !isFolder) continue
      if (globMatches(one.compiled, one.of === 'name' ? name : path)) return one.index
    }
    return last
  }
}

/** The last rule that names something, when it is a file and when it is a folder. */
type LastRules = { file: number; folder: number }

function setLast(table: Map<string, LastRules>, key: string, rule: Rule, index: number): void {
  table.set(key, { file: rule.foldersOnly ? (table.get(key)?.file ?? NONE) : index, folder: index })
}
