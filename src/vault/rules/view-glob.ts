// The patterns of a view or of a never-share list.

/** The anchored expression of a glob, matched against lower-case text. */
export function viewGlobToRegExp(glob: string): RegExp {
  // Taken apart below, a bare `**` would become `.*` and match the empty string too.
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

/**
 * `length` counts the glob characters used up; at 0 the loop that adds it would never end.
 */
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
  // `[!a]` becomes `[^a]`; a doubled backslash stands for itself instead of escaping what follows.
  const inside = rest.slice(1, end).replaceAll('\\', '\\\\').replace(/^!/, '^')
  // An impossible class such as [z-a] stands for its own characters, as a "[" without a partner does.
  return compiles(`[${inside}]`) ? { source: `[${inside}]`, length: end + 1 } : undefined
}

function bracePiece(rest: string): Piece | undefined {
  const end = rest.startsWith('{') ? rest.indexOf('}') : -1
  if (end < 0) return undefined
  // Choices are plain text: in `{a,b*}` the star is escaped and matches only a star.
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
