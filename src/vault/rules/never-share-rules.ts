import { SLASHES_AT_END } from '../../base/texts.ts'
import {
  ANY_ENV,
  ENV_LOCKS,
  IGNORE_ESSENTIALS,
  KEY_LOCKS,
  NOTHING_MARKER,
  SECRET_AND_VCS,
  SIGN_IN_LOCKS,
  VCS_LOCKS,
} from './never-share-presets.ts'

/** The place of a rule that there is none of. */
const NONE = -1
const FOLDERS_REMEMBERED = 50_000
const LISTS_KEPT = 4

/** The lists asked for last, by their text: one command asks many times, and a list may be as long as people make it. */
const ready = new Map<string, ReadyRules>()

/** Whether a project path, of a folder or a file, is never shared. */
export type PathTest = (path: string, isFolder: boolean) => boolean

/** The rule lines of a never-share list's text, without comments and empty lines. */
export function rulesOfText(text: string): string[] {
  return text
    .replace(/^\uFEFF/, '')
    .split(/\r?\n/)
    .map(line => line.trim())
    .filter(line => line !== '' && !line.startsWith('#'))
}

/** The rules of one list that another lacks. */
export function rulesLackedBy(list: readonly string[], rules: readonly string[]): string[] {
  const known = new Set(list)
  return rules.filter(rule => !known.has(rule))
}

/**
 * A test of project paths. The last rule that matches decides, so a "!" rule may bring a path back, but never one
 * that the `locked` rules, judged by themselves, keep out.
 */
export function ignoreTest(rules: readonly string[], options: { locked?: readonly string[] } = {}): PathTest {
  const ruledOut = lastRuleTest(rules)
  if (!options.locked) return ruledOut
  const lockedOut = lastRuleTest(options.locked)
  return (path, isFolder) => ruledOut(path, isFolder) || lockedOut(path, isFolder)
}

/** The essentials among a project's own lines that no "!" line may undo. */
export function lockedRulesOf(lines: readonly string[]): string[] {
  return distinct(lines.map(line => line.trim()).filter(line => LOCKABLE.has(line)))
}

const LOCKABLE = new Set(IGNORE_ESSENTIALS.filter(rule => !rule.startsWith('!') && rule !== ANY_ENV))

/** Every rule that is locked in a project with these lines. */
export function locksFor(lines: readonly string[], nothingMarked = false): string[] {
  const secrets = nothingMarked ? [] : [...KEY_LOCKS, ...ENV_LOCKS, ...SIGN_IN_LOCKS]
  return distinct([...VCS_LOCKS, ...secrets, ...lockedRulesOf(lines)])
}

function distinct(lines: readonly string[]): string[] {
  return [...new Set(lines)]
}

export function isNothingMarked(lines: readonly string[]): boolean {
  return lines.some(line => line.replace(/^\uFEFF/, '').trim() === NOTHING_MARKER)
}

/** A path as the rules read it: "/" between its parts, from the project's root. */
export function projectPath(path: string): string {
  return path.replaceAll('\\', '/').replace(/^\.\//, '').replace(/^\/+/, '')
}

/** The test of a never-share list's text, with the essentials locked. */
export function dropNeverShared(rulesText = ''): PathTest {
  const test = ignoreTest(rulesOfText(rulesText), { locked: IGNORE_ESSENTIALS })
  return (path, isFolder) => test(projectPath(path), isFolder)
}

const essentialTest = lastRuleTest(IGNORE_ESSENTIALS)
const secretTest = lastRuleTest(SECRET_AND_VCS)

export function isEssentialPath(path: string): boolean {
  return essentialTest(projectPath(path), false)
}

export function isSecretPath(path: string): boolean {
  return secretTest(projectPath(path), false)
}

/**
 * One never-share list of two that were both only added to at their end, so that nobody's files are open until a person
 * has settled which list stands. Nothing when a side took a rule out, or brings files back with a "!".
 */
export function joinedNeverShare(base: string, mine: string, theirs: string): string | undefined {
  const ours = rulesAdded(base, mine)
  if (!ours || !rulesAdded(base, theirs)) return undefined
  const known = new Set(theirs.split(/\r?\n/))
  const missing = ours.filter(line => !known.has(line))
  if (missing.length === 0) return theirs
  return `${theirs}${/[^\n]$/.test(theirs) ? '\n' : ''}${missing.join('\n')}\n`
}

function rulesAdded(base: string, list: string): string[] | undefined {
  const lines = addedAtEnd(base, list)
    ?.split(/\r?\n/)
    .filter(line => line.trim() !== '')
  const opensFiles = lines?.some(line => line.trim().startsWith('!')) || isNothingMarked(lines ?? [])
  return opensFiles ? undefined : lines
}

/** Whether a never-share list is the saved one with further rules at its end, and nothing else. */
export function onlyAddsRules(saved: string, list: string): boolean {
  const added = addedAtEnd(saved, list)
  return added !== undefined && !/^\s*[#!]/m.test(added)
}

/** What stands in a list behind its earlier text; nothing when it differs from that in another way. */
function addedAtEnd(earlier: string, list: string): string | undefined {
  const added = list.slice(earlier.length)
  const isAtLineEnd = earlier === '' || earlier.endsWith('\n') || /^\r?\n/.test(added)
  return list.startsWith(earlier) && isAtLineEnd ? added : undefined
}

/** Whether the last rule that matches a path, or a folder above it, keeps it out. */
function lastRuleTest(lines: readonly string[]): (path: string, isFolder: boolean) => boolean {
  const { rules, lastOf } = readyRules(lines)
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

type ReadyRules = { rules: readonly Rule[]; lastOf: ReturnType<typeof rulesByShape> }

function readyRules(lines: readonly string[]): ReadyRules {
  const text = JSON.stringify(lines)
  const found = ready.get(text) ?? makeReady(lines.map(parseRule))
  ready.delete(text)
  ready.set(text, found)
  for (const oldest of ready.keys()) if (ready.size > LISTS_KEPT) ready.delete(oldest)
  return found
}

function makeReady(rules: readonly Rule[]): ReadyRules {
  return { rules, lastOf: rulesByShape(rules) }
}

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
 * Finds the last rule that matches one path itself. Plain names and paths are looked up, and so are globs by the texts
 * before their first and after their last wildcard.
 */
function rulesByShape(rules: readonly Rule[]): (path: string, name: string, isFolder: boolean) => number {
  const names = new Map<string, LastRules>()
  const paths = new Map<string, LastRules>()
  const byLastLetter = new Map<string, GlobsByEnds[]>()
  const byFirstLetter = new Map<string, GlobsByEnds[]>()
  const anyLetter: GlobsByEnds[] = []

  // The last rule comes first wherever several stand.
  for (const [at, rule] of rules.toReversed().entries()) {
    const index = rules.length - 1 - at
    if (rule.glob === '') continue
    if (!/[*?]/.test(rule.glob)) {
      noteLast(rule.of === 'name' ? names : paths, rule, index)
      continue
    }
    const glob = { ...rule, ...compileGlob(rule.glob), index }
    if (glob.tail !== '') addGlob(groupOf(byLastLetter, glob.tail.slice(-1)), glob)
    else if (glob.head !== '') addGlob(groupOf(byFirstLetter, glob.head.slice(0, 1)), glob)
    else addGlob(anyLetter, glob)
  }

  return (path, name, isFolder) => {
    const kind = isFolder ? 'folder' : 'file'
    let last = Math.max(names.get(name)?.[kind] ?? NONE, paths.get(path)?.[kind] ?? NONE)
    const look = (groups: readonly GlobsByEnds[] = []) => {
      for (const { of, head, tail, globs } of groups) {
        const text = of === 'name' ? name : path
        if (text.length < head + tail) continue
        for (const one of globs.get(text.slice(0, head) + text.slice(text.length - tail)) ?? []) {
          if (one.index < last) break
          if ((isFolder || !one.foldersOnly) && globMatches(one, text)) last = one.index
        }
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

/** Globs whose heads, and whose tails, are of one length, by both together. */
type GlobsByEnds = { of: Rule['of']; head: number; tail: number; globs: Map<string, GlobRule[]> }

function addGlob(groups: GlobsByEnds[], rule: GlobRule): void {
  const { of, head, tail } = rule
  let group = groups.find(one => one.of === of && one.head === head.length && one.tail === tail.length)
  if (!group) groups.push((group = { of, head: head.length, tail: tail.length, globs: new Map() }))
  groupOf(group.globs, head + tail).push(rule)
}

function groupOf<Member>(groups: Map<string, Member[]>, key: string): Member[] {
  const known = groups.get(key)
  if (known) return known
  const group: Member[] = []
  groups.set(key, group)
  return group
}

/**
 * A glob of a never-share rule: "*" is any run of characters but "/", "?" one character but "/", "**" any
 * characters, and "**" with a "/" after it any number of whole folders, none included.
 */
type Glob = {
  pattern: string
  /** Taken apart for the first path that may match. */
  steps?: readonly string[]
  /** The plain texts between its wildcards. Most paths lack one, which is told at once. */
  plain: readonly string[]
  /** Those before the first and after the last wildcard. */
  head: string
  tail: string
  /** One "*" is its only wildcard. */
  loneStar: boolean
}

export function compileGlob(pattern: string): Glob {
  const plain = pattern.split(/\*\*\/|[*?]/)
  const [head = '', tail = ''] = plain.length > 1 ? [plain[0], plain.at(-1)] : plain
  return { pattern, plain, head, tail, loneStar: pattern === `${head}*${tail}` }
}

/**
 * Whether the whole text matches. The patterns come with other people's saves, so nothing is ever tried again:
 * the set of steps that the text read so far can have led to moves on with each character, and the time is
 * bounded by the text times the pattern.
 */
export function globMatches(glob: Glob, text: string): boolean {
  const { plain, head, tail } = glob
  if (text.length < head.length + tail.length || !text.startsWith(head) || !text.endsWith(tail)) return false
  if (glob.loneStar) return !text.slice(head.length, text.length - tail.length).includes('/')
  let end = 0
  for (const one of plain) {
    const start = text.indexOf(one, end)
    if (start < 0) return false
    end = start + one.length
  }
  const steps = (glob.steps ??= glob.pattern.match(/\*\*\/|\*\*|./gsu) ?? [])
  let here = new Uint8Array(steps.length + 1)
  let next = new Uint8Array(steps.length + 1)
  arrive(steps, here, 0)
  for (const char of text) {
    next.fill(0)
    for (let at = 0; at < steps.length; at++) {
      if (here[at] === 0) continue
      const step = steps[at]
      if (step === '**/') {
        if (char === '/') arrive(steps, next, at + 1)
        if (next[at] === 0) next[at] = INSIDE_FOLDER
      } else if (step === '**' || (step === '*' && char !== '/')) arrive(steps, next, at)
      else if (step === char || (step === '?' && char !== '/')) arrive(steps, next, at + 1)
    }
    ;[here, next] = [next, here]
  }
  return here[steps.length] !== 0
}

const INSIDE_FOLDER = 1
const ARRIVED = 2

/** Marks a step as the next to take, and those behind it too while the steps between may match nothing. */
function arrive(steps: readonly string[], places: Uint8Array, from: number): void {
  for (let at = from; at <= steps.length && places[at] !== ARRIVED; at++) {
    places[at] = ARRIVED
    const step = steps[at]
    if (step !== '*' && step !== '**' && step !== '**/') return
  }
}
