import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { transformSync } from 'esbuild'
import { HOUSE } from './person.ts'

/** What stands for a name or text that a message fills in. */
export const FILLED = 'word'

/**
 * Every command of `quarn` that a text of these folders tells people to type, without the tool's name. Whatever a
 * message fills in, or leaves to the reader, reads as one word.
 */
export function commandsInMessages(folders: string[]): string[] {
  const files = folders.flatMap(folder =>
    readdirSync(join(HOUSE, folder), { recursive: true, encoding: 'utf8' }).map(file => join(HOUSE, folder, file)),
  )
  const sources = files.filter(file => file.endsWith('.ts') && !file.endsWith('.test.ts'))
  return [...new Set(sources.flatMap(file => commandsIn(readFileSync(file, 'utf8'))))].sort()
}

function commandsIn(source: string): string[] {
  // Comments go, and every text that is filled in stands in backquotes, the others in double quotes.
  const { code } = transformSync(source, { loader: 'ts', target: 'esnext' })
  const texts = filled(code).matchAll(/(\\`|`)?(?<![\w.{])quarn ((?!word\b)[a-z-](?:(?!quarn )[^`\\\n])*)/g)
  return [...texts].map(([, quote, words]) => (quote ? words!.split('   ', 1)[0]! : unquoted(words!)).trim())
}

/** A command without quotes of its own ends where the sentence goes on, or the next column begins. */
function unquoted(words: string): string {
  return words.split(/\s{3}|["'];?$|["'][,)\]} ]|[;)]| [(<]|: |, | and /, 1)[0]!
}

function filled(code: string): string {
  return code
    .replace(/<\/?pre>/g, ' ')
    .replace(/(\w)\$\{[^{}]*\}/g, `$1 ${FILLED}`)
    .replace(/\$\{[^{}]*\}/g, FILLED)
    .replace(/<[a-z][^<>\n]*>/gi, FILLED)
    .replace(/(\w+)(\|\w+)+/g, '$1')
    .replace(/\[options\]|[[\]]|\.\.\. /g, '')
}
