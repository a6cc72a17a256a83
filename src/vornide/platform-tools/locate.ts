import { toolLines } from './tool-lines.ts'

/** What the platform's tools are asked for. */
export type Wanted = {
  /** Plain texts that all stand in the name; where anything will do, an empty one. */
  words: string[]
  /** The folders to look in, if all of them were named in full. */
  folders?: string[]
  /** What else is asked of a path. Tools can't know it, so they tell more until `most` fit. */
  fits(path: string): boolean
  most: number
}

/** Asks an index for paths by their names; nothing when there is no such tool or no index to ask. */
export async function locate(
  tool: 'plocate' | 'locate',
  { words, fits, most }: Wanted,
  database?: string,
): Promise<string[] | undefined> {
  const which = database === undefined ? [] : ['--database', database]
  const args = [...which, '-0', '-i', '-b', '--', ...words.map(nameWith)]
  const answer = await toolLines(tool, args, { most, fits, limitMs: 15_000, end: '\0' })
  // It ends with 1 when nothing was found, too.
  return answer.ok || !answer.complained ? answer.lines : undefined
}

/** The pattern of names that hold a word; the word's own signs stand for themselves. */
export function nameWith(word: string): string {
  return `*${word.replace(/[\\[\]*?]/g, '\\$&')}*`
}
