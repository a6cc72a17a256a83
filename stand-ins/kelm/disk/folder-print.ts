import { type Dirent, lstatSync, type Stats } from 'node:fs'
import { isFresh } from '../../store/fresh.ts'
import { hashOf } from '../../store/hashes.ts'

/**
 * How many entries a folder has and a hash of how they look, and the looks of its files. No print where a file is so fresh
 * that another change could leave it looking the same.
 */
export function printOfFolder(
  place: string,
  entries: Dirent[],
): { print: string | undefined; looks: Map<string, Stats> } {
  const looks = new Map<string, Stats>()
  const now = Date.now()
  let text = ''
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
  return { print: isSure ? `${entries.length} ${hashOf(text)}` : undefined, looks }
}
