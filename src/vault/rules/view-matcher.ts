// Decides which paths the lines of a view or of a never-share list keep, one folder level at a time.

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

/** The state of a path, given its parent's. Path and name come in lower case. */
export function stepView(
  rules: ViewRule[],
  parent: ViewState,
  path: string,
  name: string,
  isDir: boolean,
  depth: number,
): ViewState {
  const index = indexes.get(rules) ?? indexRules(rules)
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
  names: Map<string, number[]>
  beneath: Map<string, number[]>
  patterns: number[]
  /** The folder last asked about, with its slash, and the `beneath` rules that hold in it. */
  lastFolder: { path: string; places: number[] }
}

const indexes = new WeakMap<ViewRule[], { excludes: RuleSet; putBacks: RuleSet }>()

/** The first place from `from` on whose rule matches; the number of rules when there is none. */
function nextMatch(rules: ViewRule[], set: RuleSet, from: number, asked: Asked): number {
  let first = rules.length
  if (set.names.size > 0) first = earlier(rules, set.names.get(asked.name), from, first, asked)
  if (set.lengths.has(asked.path.length)) first = earlier(rules, set.paths.get(asked.path), from, first, asked)
  if (set.beneath.size > 0) first = earlier(rules, rulesBeneath(set, asked.path), from, first, asked)
  return earlier(rules, set.patterns, from, first, asked)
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
  if (rule.filename && rule.negated && asked.parentExcluded) return false
  return rule.rx === undefined || rule.rx.test(rule.filename ? asked.name : asked.path)
}

function indexRules(rules: ViewRule[]): { excludes: RuleSet; putBacks: RuleSet } {
  const index = { excludes: emptySet(), putBacks: emptySet() }
  for (const [at, rule] of rules.entries()) {
    const set = rule.negated ? index.putBacks : index.excludes
    const folder = /^([^*?[{]+)\/\*\*$/.exec(rule.glob)?.[1]
    if (folder) add(set.beneath, folder, at)
    else if (rule.rx) set.patterns.push(at)
    else {
      add(rule.filename ? set.names : set.paths, rule.glob, at)
      if (!rule.filename) set.lengths.add(rule.glob.length)
    }
  }
  indexes.set(rules, index)
  return index
}

function emptySet(): RuleSet {
  return {
    paths: new Map(),
    lengths: new Set(),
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
  const plain = plainPath(path).toLowerCase()
  return plain === '' || !stepBelow(rules, plain, isDir).state.excluded
}

type Decided = { state: ViewState; depth: number }

/** Folders already decided, each with its slash: paths come in by the thousand from the same folders. */
type DecidedFolders = { known: Map<string, Decided>; last: string; lastDecided: Decided }

const ROOT: Decided = { state: VIEW_START, depth: 0 }
const MOST_FOLDERS = 10_000

const folders = new WeakMap<ViewRule[], DecidedFolders>()

function stepBelow(rules: ViewRule[], path: string, isDir: boolean): Decided {
  const cut = path.lastIndexOf('/') + 1
  const parent = cut === 0 ? ROOT : folderOf(rules, path, cut)
  const depth = parent.depth + 1
  return { state: stepView(rules, parent.state, path, path.slice(cut), isDir, depth), depth }
}

/** How the folder was decided that the path names up to `cut`. */
function folderOf(rules: ViewRule[], path: string, cut: number): Decided {
  let memo = folders.get(rules)
  if (!memo || memo.known.size >= MOST_FOLDERS) {
    memo = { known: new Map(), last: '', lastDecided: ROOT }
    folders.set(rules, memo)
  }
  if (memo.last.length === cut && path.startsWith(memo.last)) return memo.lastDecided
  const folder = path.slice(0, cut)
  let decided = memo.known.get(folder)
  if (!decided) {
    decided = stepBelow(rules, folder.slice(0, -1), true)
    memo.known.set(folder, decided)
  }
  memo.last = folder
  memo.lastDecided = decided
  return decided
}

function plainPath(path: string): string {
  if (!path.includes('\\') && !path.includes('//') && !path.startsWith('/') && !path.endsWith('/')) return path
  return path
    .split(/[\\/]/)
    .filter(segment => segment !== '')
    .join('/')
}

/** The anchored expression of a glob, matched against lower-case text. */
export function viewGlobToRegExp(glob: string): RegExp {
  if (glob === '**') return /^.+$/s
  let source = ''
  let at = 0
  while (at < glob.length) {
    const rest = glob.slice(at)
    const piece = spanningPiece(rest, at) ?? bracketPiece(rest) ?? bracePiece(rest) ?? onePiece(rest)
    source += piece.source
    at += piece.length
  }
  return new RegExp(`^${source}$`, 's')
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
  let glob = rest.replace(/^\/+|\/+$/g, '').toLowerCase()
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

type Piece = { source: string; length: number }

function spanningPiece(rest: string, at: number): Piece | undefined {
  if (at === 0 && rest.startsWith('**/')) return { source: '(?:.*/)?', length: 3 }
  if (rest === '/**') return { source: '/.+', length: 3 }
  if (rest.startsWith('/**/')) return { source: '/(?:.*/)?', length: 4 }
  if (rest.startsWith('**')) return { source: '.*', length: 2 }
  return undefined
}

function bracketPiece(rest: string): Piece | undefined {
  const end = rest.startsWith('[') ? rest.indexOf(']') : -1
  if (end < 0) return undefined
  const inside = rest.slice(1, end).replaceAll('\\', '\\\\').replace(/^!/, '^')
  // An impossible class such as [z-a] stands for its own characters, as a "[" without a partner does.
  return compiles(`[${inside}]`) ? { source: `[${inside}]`, length: end + 1 } : undefined
}

function bracePiece(rest: string): Piece | undefined {
  const end = rest.startsWith('{') ? rest.indexOf('}') : -1
  if (end < 0) return undefined
  const choices = rest.slice(1, end).split(',').map(escaped)
  return { source: `(?:${choices.join('|')})`, length: end + 1 }
}

function onePiece(rest: string): Piece {
  const character = rest.slice(0, 1)
  if (character === '*') return { source: '[^/]*', length: 1 }
  if (character === '?') return { source: '[^/]', length: 1 }
  return { source: escaped(character), length: 1 }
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
