/** Tells of a path whether it is what a query asks for: a path word must match the path, each other word the name. */
export function matchesAllQueryWords(query: string): (path: string) => boolean {
  const tests = queryWords(query).map(word => {
    if (isPathWord(word)) return (_: string, path: string) => pathWordMatches(path, word)
    const wanted = norm(word)
    const glob = isGlob(word) && globToRegExp(wanted)
    return (name: string) => (glob ? glob.test(name) : name.includes(wanted))
  })
  return path => {
    const name = norm(fileName(path))
    return tests.every(test => test(name, path))
  }
}

export function queryWords(query: string): string[] {
  return query.split(/\s+/).filter(Boolean)
}

/**
 * Whether a path ends as the word says: `app/main` is any name with "main" in it, in a folder whose name ends in "app".
 * A word that begins at the top must name every folder; `**` stands for any number of them.
 */
function pathWordMatches(path: string, word: string): boolean {
  const wanted = norm(word)
  const anchored = /^([a-z]:|[\\/])/.test(wanted)
  const parts = piecesOf(wanted.replace(/^[a-z]:/, ''))
  const last = parts.pop()
  if (last === undefined) return true
  const folders = piecesOf(norm(path))
  const name = folders.pop() ?? ''
  if (last !== '**' && !(isGlob(last) ? globToRegExp(last).test(name) : name.includes(last))) return false
  return foldersMatch(parts, folders, anchored)
}

/** Matches from the nearest folder upwards. */
function foldersMatch(parts: string[], folders: string[], anchored: boolean): boolean {
  const part = parts.at(-1)
  if (part === undefined) return !anchored || folders.length === 0
  const further = parts.slice(0, -1)
  if (part === '**')
    return [...folders, ''].some((_, skipped) =>
      foldersMatch(further, folders.slice(0, folders.length - skipped), anchored),
    )
  const folder = folders.at(-1)
  if (folder === undefined || !compMatches(part, folder, !anchored && further.length === 0)) return false
  return foldersMatch(further, folders.slice(0, -1), anchored)
}

/** One part against one folder's name; with `tail` the name need only end that way. */
function compMatches(pattern: string, component: string, tail: boolean): boolean {
  if (isGlob(pattern)) return globToRegExp(pattern).test(component)
  return tail ? component.endsWith(pattern) : component === pattern
}

/** The plain text of a word that a search tool can look up in names; empty when there is none. */
function lookupWord(word: string): string {
  const text = isPathWord(word) ? (piecesOf(word).at(-1) ?? '') : word
  // No name holds what stands for one of several.
  return isGlob(text) ? longest(text.split(/[*?]|\[[^\]]*\]|\{[^}]*\}/)) : text
}

export function lookupWords(query: string): string[] {
  return queryWords(query).map(lookupWord).filter(Boolean)
}

/** Names are typed and stored with their accents apart or joined. */
export function norm(text: string): string {
  return text.normalize('NFC').toLowerCase()
}

/** The last piece of a path, whichever way it is written. */
export function fileName(path: string): string {
  return path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1)
}

export function piecesOf(path: string): string[] {
  return path.split(/[\\/]/).filter(Boolean)
}

const isPathWord = (word: string) => /[\\/]/.test(word)

/** The text that narrows a search most. */
export const longest = (texts: string[]): string =>
  texts.reduce((best, text) => (text.length > best.length ? text : best), '')

/** Whether a word of a query is a pattern. */
function isGlob(word: string): boolean {
  return /[*?]/.test(word)
}

/** The pattern that a whole name must match, in any letter case. A glob that makes no pattern stands for its own text. */
export function globToRegExp(glob: string): RegExp {
  try {
    return new RegExp(`^${patternOf(glob)}$`, 'iu')
  } catch {
    return new RegExp(literal(glob), 'iu')
  }
}

function patternOf(glob: string): string {
  let pattern = ''
  for (let at = 0; at < glob.length; at++) {
    const sign = glob[at]!
    const close = sign === '[' ? glob.indexOf(']', at + 1) : sign === '{' ? glob.indexOf('}', at + 1) : -1
    if (close < 0) {
      pattern += wild(sign)
      continue
    }
    const inside = glob.slice(at + 1, close)
    pattern += sign === '[' ? nameClass(inside) : `(?:${inside.split(',').map(part).join('|')})`
    at = close
  }
  return pattern
}

const nameClass = (inside: string) => `[${inside.replace(/^!/, '^').replaceAll('\\', '\\\\')}]`

/** A part between braces may hold a class of its own. */
const part = (text: string) => [...text].map(sign => ('[]'.includes(sign) ? sign : wild(sign))).join('')

function wild(sign: string): string {
  if (sign === '*') return '[^/\\\\]*'
  if (sign === '?') return '[^/\\\\]'
  return literal(sign)
}

const literal = (text: string) => text.replace(/[.+^$()|\\[\]{}*?/]/g, '\\$&')
