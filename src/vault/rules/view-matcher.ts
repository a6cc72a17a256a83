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
  let excluded = parent.excluded
  let decidedAt = parent.decidedAt
  for (let at = excluded ? decidedAt : 0; at < rules.length; at++) {
    const rule = rules[at] as ViewRule
    if (rule.negated !== excluded || rule.minDepth > depth) continue
    if (rule.directory && !isDir) continue
    // A bare name never brings a path back from under an excluded folder.
    if (rule.filename && rule.negated && parent.excluded) continue
    const text = rule.filename ? name : path
    if (rule.rx ? !rule.rx.test(text) : rule.glob !== text) continue
    excluded = !rule.negated
    decidedAt = at
  }
  if (excluded === parent.excluded && decidedAt === parent.decidedAt) return parent
  return { excluded, decidedAt }
}

/** Whether a path relative to the copy's root is in view. */
export function inViewUnder(rules: ViewRule[], path: string, isDir = false): boolean {
  if (rules.length === 0) return true
  const segments = path
    .replaceAll('\\', '/')
    .toLowerCase()
    .split('/')
    .filter(segment => segment !== '')
  let state: ViewState = VIEW_START
  let prefix = ''
  for (const [at, name] of segments.entries()) {
    prefix = at === 0 ? name : `${prefix}/${name}`
    const last = at === segments.length - 1
    state = stepView(rules, state, prefix, name, last ? isDir : true, at + 1)
  }
  return !state.excluded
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
