import { type Dirent, readdirSync } from 'node:fs'

/** What lies in a folder; one that cannot be read is taken for empty. */
export function entriesOf(folder: string): Dirent[] {
  return entriesRead(folder) ?? []
}

/** What lies in a folder, or nothing when it cannot be read. */
export function entriesRead(folder: string): Dirent[] | undefined {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch {
    return undefined
  }
}
