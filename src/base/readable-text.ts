import { readRegularFile } from './files-and-folders.ts'

/** What a text file holds, unless it is missing or can't be read. */
export function readableText(file: string): string | undefined {
  try {
    return readRegularFile(file).toString()
  } catch {
    return undefined
  }
}
