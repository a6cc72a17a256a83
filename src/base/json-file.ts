import { readRegularFile } from './files-and-folders.ts'
import { asFields } from './json-of.ts'
import { type Replacing, replaceOrOverwrite } from './replace-file.ts'

/** What a JSON file holds, or the fallback when it is missing or unreadable. */
export function readJsonOr<Value>(file: string, fallback: Value): Value {
  try {
    return JSON.parse(readRegularFile(file).toString()) as Value
  } catch {
    return fallback
  }
}

/** The record that a JSON file holds; an empty one when it is missing, unreadable or no record. */
export function readFields(file: string): Record<string, unknown> {
  return asFields(readJsonOr<unknown>(file, null))
}

/** Writes a JSON file whole; where it cannot be replaced it is written in place. Its folder must exist. */
export function writeJsonAtomic(file: string, value: unknown, options?: Replacing): void {
  replaceOrOverwrite(file, JSON.stringify(value), options)
}
