/** A control sequence (a colour, a cursor move), or an escape with the one character after it. */
const ESCAPE = /\u001b(?:\[[0-?]*[ -/]*[@-~]|.?)/gsu
/** The sequences that open a string (a window title, a link, a device's data), which goes with its end. */
const STRING = /^\u001b([\]PX^_])$/
const NEVER = Number.POSITIVE_INFINITY
const CONTROLS = /[\u0000-\u0008\u000b-\u001f\u007f-\u009f\u202a-\u202e\u2066-\u2069]/g

/** Letters that nobody sees and an AI agent reads. Only the flags of regions have any use for them, a few at a time. */
const UNSEEN = /(\u{1f3f4}[\u{e0020}-\u{e007e}]{3,6}\u{e007f})|[\u{e0000}-\u{e007f}]+/gu

/** Text from other people, machines or programs, made safe to show: no terminal escapes, control or direction characters. */
export function plainText(given: unknown): string {
  if (typeof given !== 'string') return ''
  const value = given.includes('\udb40') ? given.replace(UNSEEN, '$1') : given
  // Most texts hold nothing to take out, and histories have many of them.
  if (value.search(CONTROLS) < 0) return value
  return withoutEscapes(value.replaceAll('\r\n', '\n')).replace(CONTROLS, '')
}

/**
 * Text of other people that is read to be judged, such as a command or a change of a file: nothing of it is left out, and
 * the characters that would steer a terminal, or that an AI agent reads and nobody sees, stand there by their codes.
 */
export function visibleText(given: string): string {
  const text = given.includes('\udb40')
    ? given.replace(UNSEEN, (letters: string, flag?: string) => flag ?? inCodes(letters))
    : given
  if (text.search(CONTROLS) < 0) return text
  return text.replaceAll('\r\n', '\n').replace(CONTROLS, inCodes)
}

/** Each character as JSON can write it. */
export function inCodes(text: string): string {
  return text.replace(/./gs, unit => `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`)
}

/** White space, and the letters and signs that look like it. */
const BLANKS = /[\s\u115f\u1160\u2800\u3164\uffa0]+/g

/** Plain text on one line, as a name is shown. */
export function plainLine(value: unknown): string {
  return plainText(value).replace(BLANKS, ' ').trim()
}

function withoutEscapes(text: string): string {
  const bell = endsOf(text, '\u0007')
  const terminator = endsOf(text, '\u001b\\')
  let kept = ''
  let at = 0
  for (const { 0: sequence, index } of text.matchAll(ESCAPE)) {
    if (index < at) continue
    kept += text.slice(at, index)
    const opener = STRING.exec(sequence)?.[1]
    at = Math.min(opener ? terminator(index) : NEVER, opener === ']' ? bell(index) : NEVER)
    if (at === NEVER) at = index + sequence.length
  }
  return kept + text.slice(at)
}

/** Tells where a mark ends next. Asked for ever later places, it reads the text once, however many have no end. */
function endsOf(text: string, mark: string): (from: number) => number {
  let next = -1
  return from => {
    if (next < from) next = text.indexOf(mark, from)
    if (next < 0) next = NEVER
    return next + mark.length
  }
}

/** The same value with every text in it made plain; keys, numbers and the shape stay. */
export function plainDeep<T>(value: T): T {
  if (typeof value === 'string') return plainText(value) as T
  if (Array.isArray(value)) return value.map(plainDeep) as T
  if (value === null || typeof value !== 'object') return value
  // A key "__proto__" stays a plain key this way.
  return Object.fromEntries(Object.entries(value).map(([key, inner]) => [key, plainDeep(inner)])) as T
}
