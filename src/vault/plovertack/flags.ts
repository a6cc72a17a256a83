import { checkMark } from './harness.ts'

const WITH_VALUE = ['--mark', '--only', '--deadline']
const SWITCHES = ['--markdown', '--relay']

/** Splits the words of a command line into its options and the rest. Throws for a flag that is not known. */
export function flags(words: string[]): { options: Map<string, string>; rest: string[] } {
  const options = new Map<string, string>()
  const rest: string[] = []
  for (let at = 0; at < words.length; at++) {
    const word = words[at]!
    const [, name, value] = /^--([^=]*)=(.*)$/s.exec(word) ?? []
    if (word === '--') {
      rest.push(...words.slice(at + 1))
      break
    }
    if (name !== undefined) options.set(name, value!)
    else if (WITH_VALUE.includes(word)) {
      const next = words[++at]
      if (next === undefined || next === '--') throw new Error(`${word} needs a value`)
      options.set(word.slice(2), next)
    } else if (SWITCHES.includes(word)) options.set(word.slice(2), 'true')
    else if (word.startsWith('--')) throw new Error(`unknown flag ${word}`)
    else rest.push(word)
  }
  const mark = options.get('mark')
  if (mark !== undefined) checkMark(mark)
  return { options, rest }
}
