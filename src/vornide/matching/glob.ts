/** Whether a word of a query is a pattern. */
export function isGlob(word: string): boolean {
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
