/*
 * Sorts a command line into one record in a single pass from left to right. Two tables decide
 * whether an option stands alone or takes the argument after it; one that neither holds throws a
 * Failure, save `--metadata`, which takes two. Whether an option suits the verb is not checked
 * here.
 */
import { Failure } from './output/failure.ts'

/** One call as its arguments say it. */
export type Call = {
  verb: string
  /** The plain words after the verb, in their order. */
  words: string[]
  flags: Set<string>
  /**
   * An option given twice keeps its last value.
   */
  values: Map<string, string>
  metadata: [key: string, value: string][]
}

const WITH_VALUE = new Set([
  '--access-token',
  '--address',
  '--branch',
  '--case',
  '--delta',
  '--id',
  '--identity',
  '--identity-token',
  '--log-level',
  '--message',
  '--output',
  '--path',
  '--pin',
  '--repository',
  '--revision',
  '--shared-store-path',
  '--source',
  '--target',
  '--targets',
  '--view',
  '-U',
])

const FLAGS = new Set([
  '--bare',
  '--cache',
  '--debug',
  '--dry-run',
  '--fast-forward-merge',
  '--forward-changes',
  '--json',
  '--merged',
  '--no-gc',
  '--non-interactive',
  '--offline',
  '--only-branch',
  '--pieces',
  '--remote',
  '--reset',
  '--scan',
  '--stdio',
  '--use-shared-store',
  '-P',
])

/** Reads the arguments. Flags stand anywhere; what follows `commit` is its message, whatever it begins with. */
export function readArguments(given: readonly string[]): Call {
  const call: Call = { verb: '', words: [], flags: new Set(), values: new Map(), metadata: [] }
  // The loop and `next` draw from this one iterator, so a value that `next` took never comes round
  // again as a word.
  const rest = given[Symbol.iterator]()
  const next = (flag: string): string => {
    const value = rest.next()
    if (value.done) throw new Failure(`${flag} needs a value`)
    return value.value
  }
  for (const word of rest) {
    if (takesAll(call)) {
      call.words.push(word)
      continue
    }
    // Only the first equals sign cuts: `--message=a=b` gives `a=b`. Short options are not cut, so
    // `-U=3` is refused.
    const equals = word.startsWith('--') ? word.indexOf('=') : -1
    if (equals > 0 && WITH_VALUE.has(word.slice(0, equals)))
      call.values.set(word.slice(0, equals), word.slice(equals + 1))
    else if (WITH_VALUE.has(word)) call.values.set(word, next(word))
    else if (word === '--metadata') call.metadata.push([next(word), next(word)])
    else if (FLAGS.has(word)) call.flags.add(word)
    else if (word.startsWith('-') && word !== '-') throw new Failure(`kelm does not know ${word}`)
    else if (call.verb !== '') call.words.push(word)
    else {
      call.verb = word
      if (word === 'commit') call.words.push(next('commit'))
    }
  }
  return call
}

/** The pairs after `revision metadata set` are taken as they stand. */
function takesAll({ verb, words }: Call): boolean {
  // From here on even `--json` is a word, so flags must stand before the pairs.
  return verb === 'revision' && words[0] === 'metadata' && words[1] === 'set'
}
