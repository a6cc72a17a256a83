import { readFileSync } from 'node:fs'

/** What a text file holds, unless it is missing or can't be read. */
export function readableText(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return undefined
  }
}
