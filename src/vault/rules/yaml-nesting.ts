import { Lexer, Parser } from 'yaml'

/**
 * Whether a text nests its values deeper than this. Making a document of it takes a call within a call for every level,
 * and some hundreds of them can end the whole process, which nothing catches.
 */
export function isNestedDeeper(text: string, most: number): boolean {
  const parser = new Parser()
  for (const word of new Lexer().lex(text)) {
    for (const _ of parser.next(word)) {
      // What is complete is not needed here.
    }
    if (parser.stack.length > most) return true
  }
  return false
}
