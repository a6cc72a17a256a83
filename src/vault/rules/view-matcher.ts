// Decides which paths the lines of a view or of a never-share list keep, one folder level at a time.
import { SLASHES_AROUND } from '../../base/texts.ts'

/** One compiled rule. */
export type ViewRule = {
  glob: string
  /** None when the pattern is compared as it stands. */
  rx?: RegExp
  negated: boolean
  directory: boolean
  /** A bare name, matched against the last segment at any depth. */
  filename: boolean
  /** The fewest segments a path must have before the rule is tried. */
  minDepth: number
}

/** What is carried from a folder to its children. */
export type ViewState = { excluded: boolean; decidedAt: number }

export const VIEW_START: Readonly<ViewState> = Object.freeze({ excluded: false, decidedAt: 0 })

/** A name that no real file has: asks what the rules decide for any other entry of a folder. */
export const PROBE_CHILD = '\0'

export function compileViewLines(lines: string[]): ViewRule[] {
  return lines.flatMap(compileLine)
}

/** What every copy takes in: the project's record of clashes, with the versions that were set aside. */
const ALWAYS_IN = compileViewLines(['!/.velloran/'])

/** The rules of a copy's view. */
export function compileView(lines: string[]): ViewRule[] {
  const rules = compileViewLines(lines)
  return rules.length > 0 ? [...rules, ...ALWAYS_IN] : rules
}

/** The state of a path, given its parent's. Path and name come in lower case. */
export function stepView(
  rules: ViewRule[],
  parent: ViewState,
  path: string,
  name: string,
  isDir: boolean,
  depth: number,
): ViewState {
  const index = indexOf(rules)
  const asked = { path, name, isDir, depth, parentExcluded: parent.excluded }
  let state = parent
  let from = parent.excluded ? parent.decidedAt : 0
  // While a path is in, only excluding rules can change that; while it is out, only put-backs.
  for (;;) {
    const at = nextMatch(rules, state.excluded ? index.putBacks : index.excludes, from, asked)
    if (at === rules.length) return state
    state = { excluded: !state.excluded, decidedAt: at }
    from = at + 1
  }
}

type Asked = { path: string; name: string; isDir: boolean; depth: number; parentExcluded: boolean }

/** Places of rules by what they are compared with, so that a path meets only those that can match it. */
type RuleSet = {
  paths: Map<string, number[]>
  /** The lengths of `paths`: most paths are of another. */
  lengths: Set<number>
  /** The folders in which `paths` lie, with their slash. */
  folders: Set<string>
  names: Map<string, number[]>
  beneath: Map<string, number[]>
  patterns: Pattern[]
  /** The folder last asked about, with its slash, and the `beneath` rules that hold in it. */
  lastFolder: { path: string; places: number[] }
}

/** A rule with an expression, and how all that it matches begins and ends: few paths have to be put to the test. */
type Pattern = { at: number; isMatch: (text: string) => boolean; start: string; end: string }

type RuleIndex = { excludes: RuleSet; putBacks: RuleSet }

const indexes = new WeakMap<ViewRule[], RuleIndex>()

/** The first place from `from` on whose rule matches; the number of rules when there is none. */
function nextMatch(rules: ViewRule[], set: RuleSet, from: number, asked: Asked): number {
  let first = rules.length
  if (set.names.size > 0) first = earlier(rules, set.names.get(asked.name), from, first, asked)
  if (set.lengths.has(asked.path.length)) first = earlier(rules, set.paths.get(asked.path), from, first, asked)
  if (set.beneath.size > 0) first = earlier(rules, rulesBeneath(set, asked.path), from, first, asked)
  for (const pattern of set.patterns) {
    if (pattern.at >= first) return first
    const rule = rules[pattern.at] as ViewRule
    if (pattern.at >= from && applies(rule, asked) && matches(pattern, rule.filename ? asked.name : asked.path))
      return pattern.at
  }
  return first
}

function matches({ isMatch, start, end }: Pattern, text: string): boolean {
  return text.endsWith(end) && text.startsWith(start) && isMatch(text)
}

/** The first of these places, in order, that applies and lies before `first`; else `first`. */
function earlier(rules: ViewRule[], places: number[] | undefined, from: number, first: number, asked: Asked): number {
  if (places === undefined) return first
  for (const at of places) {
    if (at >= first) return first
    if (at >= from && applies(rules[at] as ViewRule, asked)) return at
  }
  return first
}

function rulesBeneath(set: RuleSet, path: string): number[] {
  const end = path.lastIndexOf('/') + 1
  if (end === set.lastFolder.path.length && path.startsWith(set.lastFolder.path)) return set.lastFolder.places
  const places: number[] = []
  for (let cut = end - 1; cut > 0; cut = path.lastIndexOf('/', cut - 1))
    places.push(...(set.beneath.get(path.slice(0, cut)) ?? []))
  set.lastFolder = { path: path.slice(0, end), places: places.sort((a, b) => a - b) }
  return places
}

function applies(rule: ViewRule, asked: Asked): boolean {
  if (rule.minDepth > asked.depth || (rule.directory && !asked.isDir)) return false
  // A bare name never brings a path back from under an excluded folder.
  return !(rule.filename && rule.negated && asked.parentExcluded)
}

function indexOf(rules: ViewRule[]): RuleIndex {
  return indexes.get(rules) ?? indexRules(rules)
}

function indexRules(rules: ViewRule[]): RuleIndex {
  const index = { excludes: emptySet(), putBacks: emptySet() }
  for (const [at, rule] of rules.entries()) {
    const set = rule.negated ? index.putBacks : index.excludes
    const folder = /^([^*?[{]+)\/\*\*$/.exec(rule.glob)?.[1]
    if (folder) add(set.beneath, folder, at)
    else if (rule.rx) set.patterns.push(patternOf(rule.glob, rule.rx, at))
    else {
      add(rule.filename ? set.names : set.paths, rule.glob, at)
      if (rule.filename) continue
      set.lengths.add(rule.glob.length)
      set.folders.add(rule.glob.slice(0, rule.glob.lastIndexOf('/') + 1))
    }
  }
  indexes.set(rules, index)
  return index
}

function patternOf(glob: string, rx: RegExp, at: number): Pattern {
  const start = /^[^*?[{]*/.exec(glob)?.[0] ?? ''
  // A "/" after "**" may stand for nothing.
  const end = /[^*?\]}]*$/.exec(glob)?.[0].replace(/^\//, '') ?? ''
  return { at, isMatch: viewGlobTest(glob, rx), start, end }
}

function emptySet(): RuleSet {
  return {
    paths: new Map(),
    lengths: new Set(),
    folders: new Set(),
    names: new Map(),
    beneath: new Map(),
    patterns: [],
    lastFolder: { path: '', places: [] },
  }
}

function add(places: Map<string, number[]>, text: string, at: number): void {
  places.set(text, [...(places.get(text) ?? []), at])
}

/** Whether a path relative to the copy's root is in view. */
export function inViewUnder(rules: ViewRule[], path: string, isDir = false): boolean {
  if (rules.length === 0) return true
  const plain = plainPath(path)
  if (plain === '') return true
  const parent = parentOf(rules, plain)
  if (parent.isShut) return false
  const name = plain.slice(parent.given.length).toLowerCase()
  return !stepView(rules, parent.state, parent.path + name, name, isDir, parent.depth + 1).excluded
}

/** A folder that was decided, with a slash at the end of its path; the root has none. */
type DecidedFolder = {
  /** As the caller spelled it. */
  given: string
  /** In lower case. */
  path: string
  state: ViewState
  depth: number
  /** Nothing in it is in view. */
  isShut: boolean
}

const ROOT: DecidedFolder = { given: '', path: '', state: VIEW_START, depth: 0, isShut: false }
const MOST_FOLDERS = 10_000

/** Paths come in by the thousand from the same folders. */
const folders = new WeakMap<ViewRule[], { known: Map<string, DecidedFolder>; last: DecidedFolder }>()

function parentOf(rules: ViewRule[], path: string): DecidedFolder {
  const end = path.lastIndexOf('/') + 1
  if (end === 0) return ROOT
  let memo = folders.get(rules)
  if (!memo || memo.known.size >= MOST_FOLDERS) folders.set(rules, (memo = { known: new Map(), last: ROOT }))
  if (memo.last.given.length === end && path.startsWith(memo.last.given)) return memo.last
  const given = path.slice(0, end)
  let folder = memo.known.get(given)
  if (!folder) memo.known.set(given, (folder = decideFolder(rules, given)))
  memo.last = folder
  return folder
}

function decideFolder(rules: ViewRule[], given: string): DecidedFolder {
  const parent = parentOf(rules, given.slice(0, -1))
  const name = given.slice(parent.given.length, -1).toLowerCase()
  const path = parent.path + name
  const depth = parent.depth + 1
  const state = stepView(rules, parent.state, path, name, true, depth)
  return { given, path: `${path}/`, state, depth, isShut: state.excluded && !isReachedInto(rules, `${path}/`) }
}

/** Whether some put-back may hold for what lies right in a folder that is out. */
function isReachedInto(rules: ViewRule[], folder: string): boolean {
  const { folders, beneath, patterns } = indexOf(rules).putBacks
  if (folders.has(folder) || patterns.some(({ at }) => !rules[at]?.filename)) return true
  for (let cut = folder.length - 1; cut > 0; cut = folder.lastIndexOf('/', cut - 1))
    if (beneath.has(folder.slice(0, cut))) return true
  return false
}

function plainPath(path: string): string {
  if (!path.includes('\\') && !path.includes('//') && !path.startsWith('/') && !path.endsWith('/')) return path
  return path
    .split(/[\\/]/)
    .filter(segment => segment !== '')
    .join('/')
}

/** The fewest segments a path needs to match; a `**` folder may stand for no folder at all. */
export function viewMinDepth(glob: string, filename: boolean): number {
  if (filename) return 1
  const segments = glob.split('/')
  const free = segments.filter((_, at) => at > 0 && segments[at - 1] === '**').length
  return Math.max(1, segments.length - free)
}

function compileLine(line: string): ViewRule[] {
  let rest = line.trim()
  if (rest === '' || rest.startsWith('#')) return []
  const negated = rest.startsWith('!')
  if (negated) rest = rest.slice(1)
  const anchored = rest.startsWith('/')
  const directory = rest.endsWith('/')
  const spansFirst = rest.startsWith('**')
  let glob = rest.replace(SLASHES_AROUND, '').toLowerCase()
  if (!anchored && /^\*\*\/[^/]+$/.test(glob)) glob = glob.slice(3)
  if (glob === '') return []
  const filename = !anchored && !glob.includes('/') && glob !== '**'
  const rule = ruleOf(glob, negated, directory, filename)
  if (!negated) return [rule]
  if (spansFirst && !filename) return []
  if (filename || glob.endsWith('*')) return [rule]
  return [rule, ruleOf(`${glob}/**`, true, false, false)]
}

function ruleOf(glob: string, negated: boolean, directory: boolean, filename: boolean): ViewRule {
  const rule: ViewRule = { glob, negated, directory, filename, minDepth: viewMinDepth(glob, filename) }
  if (/[*?[{]/.test(glob)) rule.rx = viewGlobToRegExp(glob)
  return rule
}

// The patterns of a view.
/** The anchored expression of a glob, matched against lower-case text. */
function viewGlobToRegExp(glob: string): RegExp {
  return new RegExp(`^${stepsOf(glob).map(sourceOf).join('')}$`, 's')
}

/**
 * The test of a glob. A view may come with a folder that somebody sent, and an expression with many wildcards would be tried
 * without end on a long name: such a glob is taken step by step, from all places at once that the steps before it reach.
 */
export function viewGlobTest(glob: string, rx = viewGlobToRegExp(glob)): (text: string) => boolean {
  if ((glob.match(/\*+|\{/g) ?? []).length <= MOST_TRIED) return text => rx.test(text)
  const steps = stepsOf(glob)
  return text => {
    let places = Uint8Array.of(1, ...new Uint8Array(text.length))
    for (const step of steps) places = placesAfter(step, text, places)
    return places[text.length] === 1
  }
}

const MOST_TRIED = 2

/** One of some texts, one character, any of a name, any characters, or any number of whole folders. */
type Step = string[] | RegExp | '*' | '**' | '**/'

function sourceOf(step: Step): string {
  if (step === '*') return '[^/]*'
  if (step === '**') return '.*'
  if (step === '**/') return '(?:.*/)?'
  return step instanceof RegExp ? step.source : `(?:${step.map(escaped).join('|')})`
}

function placesAfter(step: Step, text: string, places: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer> {
  const next = new Uint8Array(places.length)
  let isOpen = false
  for (let at = 0; at < places.length; at++) {
    const isHere = places[at] === 1
    if (typeof step === 'string') {
      isOpen ||= isHere
      if (isHere || (isOpen && (step !== '**/' || text[at - 1] === '/'))) next[at] = 1
      if (step === '*' && text[at] === '/') isOpen = false
    } else if (!isHere) continue
    else if (step instanceof RegExp) {
      if (step.test(text.charAt(at))) next[at + 1] = 1
    } else for (const one of step) if (text.startsWith(one, at)) next[at + one.length] = 1
  }
  return next
}

function stepsOf(glob: string): Step[] {
  if (glob === '**') return [/./s, '**']
  const steps: Step[] = []
  for (let at = 0; at < glob.length; ) {
    const rest = glob.slice(at)
    const piece = spanningPiece(rest, at) ?? bracketPiece(rest) ?? bracePiece(rest) ?? onePiece(rest)
    steps.push(...piece.steps)
    at += piece.length
  }
  return steps
}

type Piece = { steps: Step[]; length: number }

function spanningPiece(rest: string, at: number): Piece | undefined {
  if (at === 0 && rest.startsWith('**/')) return { steps: ['**/'], length: 3 }
  if (rest === '/**') return { steps: [['/'], /./s, '**'], length: 3 }
  if (rest.startsWith('/**/')) return { steps: [['/'], '**/'], length: 4 }
  if (rest.startsWith('**')) return { steps: ['**'], length: 2 }
  return undefined
}

function bracketPiece(rest: string): Piece | undefined {
  const end = rest.startsWith('[') ? rest.indexOf(']') : -1
  if (end < 0) return undefined
  const inside = rest.slice(1, end).replaceAll('\\', '\\\\').replace(/^!/, '^')
  // An impossible class such as [z-a] stands for its own characters, as a "[" without a partner does.
  return compiles(`[${inside}]`) ? { steps: [new RegExp(`[${inside}]`)], length: end + 1 } : undefined
}

function bracePiece(rest: string): Piece | undefined {
  const end = rest.startsWith('{') ? rest.indexOf('}') : -1
  return end < 0 ? undefined : { steps: [rest.slice(1, end).split(',')], length: end + 1 }
}

function onePiece(rest: string): Piece {
  const character = rest.slice(0, 1)
  return { steps: [character === '*' ? '*' : character === '?' ? /[^/]/ : [character]], length: 1 }
}

function escaped(text: string): string {
  return text.replace(/[.+^$()|[\]\\{}?*]/g, '\\$&')
}

function compiles(source: string): boolean {
  try {
    new RegExp(source)
    return true
  } catch {
    return false
  }
}
