import { COMMANDS } from '../command-list.ts'

/** What the person typed after the tool's name. Login entries and hooks put "share" before a command; messages leave it out. */
export function wordsAsked(): string[] {
  const [first, second = '', ...more] = process.argv.slice(2)
  const isBefore = first === 'share' && (second === 'hook' || COMMANDS.some(({ name }) => name === second))
  return isBefore ? [second, ...more] : process.argv.slice(2)
}
