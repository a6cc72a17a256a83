import { shellWord } from '../../src/base/shell-word.ts'
import { wordsAsked } from '../asked/words-asked.ts'

/** More than this many rows push away whatever stood on the screen before. */
const MOST = 200

/**
 * The rows of a list. A terminal gets them cut to its width, and of very many the newest, with the way to the rest; other
 * programs get all of them.
 */
export function rows(lines: string[], newest: 'first' | 'last' = 'first'): string[] {
  if (!process.stdout.isTTY) return lines
  const fitted = (newest === 'first' ? lines.slice(0, MOST) : lines.slice(-MOST)).map(fit)
  const left = lines.length - fitted.length
  if (left === 0) return fitted
  const command = ['quarn', ...wordsAsked().map(word => shellWord(word))].join(' ')
  const rest = `${left} more: \`${command} | more\` shows all`
  return newest === 'first' ? [...fitted, rest] : [rest, ...fitted]
}

function fit(line: string): string {
  const width = process.stdout.columns || Number.POSITIVE_INFINITY
  return line.length > width ? `${line.slice(0, width - 1)}…` : line
}
