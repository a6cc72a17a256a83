/**
 * A glob of a never-share rule: "*" is any run of characters but "/", "?" one character but "/", "**" any
 * characters, and "**" with a "/" after it any number of whole folders, none included.
 */
export type Glob = {
  steps: readonly string[]
  /** The plain text before the first and after the last wildcard, for a quick refusal. */
  head: string
  tail: string
  /** One "*" is its only wildcard. */
  loneStar: boolean
}

export function compileGlob(pattern: string): Glob {
  const steps: readonly string[] = pattern.match(/\*\*\/|\*\*|./gsu) ?? []
  const plain = pattern.split(/\*\*\/|[*?]/)
  return {
    steps,
    head: plain[0] ?? '',
    tail: plain.length > 1 ? (plain.at(-1) ?? '') : '',
    loneStar: plain.length === 2 && steps.includes('*'),
  }
}

/**
 * Whether the whole text matches. The patterns come with other people's saves, so nothing is ever tried again:
 * the set of steps that the text read so far can have led to moves on with each character, and the time is
 * bounded by the text times the pattern.
 */
export function globMatches(glob: Glob, text: string): boolean {
  const { steps, head, tail } = glob
  if (text.length < head.length + tail.length || !text.startsWith(head) || !text.endsWith(tail)) return false
  if (glob.loneStar) return !text.slice(head.length, text.length - tail.length).includes('/')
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
