import { type Dirent, readdirSync } from 'node:fs'

/** What lies in a folder; one that cannot be read is taken for empty. */
export function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch {
    return []
  }
}
