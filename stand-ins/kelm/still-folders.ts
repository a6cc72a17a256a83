import { type Dirent, lstatSync, type Stats } from 'node:fs'
import { type Store, sql } from '../store/database.ts'
import { hashOf } from '../store/hashes.ts'
import { isFresh } from './seen.ts'

/**
 * A folder whose files were all found to be those of the save keeps a print of how it looked then. While it looks the same,
 * neither its list nor what its files hold is read again: most folders of a large project are still.
 */
export function stillPrint(store: Store, folder: string): string | undefined {
  return sql<{ print: string }>(store, 'select print from still where folder = ?').get(folder)?.print
}

export function keepStill(store: Store, folder: string, print: string): void {
  sql(store, 'insert or replace into still values (?, ?)').run(folder, print)
}

/**
 * The print of a folder, `against` being what it is compared with, and how its files look. No print where a file is so
 * fresh that another change could leave it looking the same.
 */
export function printOfFolder(
  place: string,
  entries: Dirent[],
  against: string,
): { print: string | undefined; looks: Map<string, Stats> } {
  const looks = new Map<string, Stats>()
  const now = Date.now()
  let text = against
  let isSure = true
  for (const entry of entries) {
    text += `\0${entry.name}`
    if (!entry.isFile()) {
      text += entry.isDirectory() ? '/' : '?'
      continue
    }
    const stats = lstatSync(place + entry.name, { throwIfNoEntry: false })
    if (!stats || isFresh(stats, now)) isSure = false
    if (!stats) continue
    looks.set(entry.name, stats)
    text += `\0${stats.size} ${stats.mtimeMs} ${stats.ctimeMs} ${stats.mode}`
  }
  return { print: isSure ? hashOf(text) : undefined, looks }
}
