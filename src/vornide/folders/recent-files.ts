/*
 * Lists the shortcuts in the Windows Recent folder by time of change and adds the target to those
 * that lead to a file with content. Shortcuts and targets may vanish while they are read, so a
 * failed read shortens the answer instead of rejecting it.
 */
import { readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { extname, join, win32 } from 'node:path'
import type { Shell } from '../../desktop/desktop.ts'
import { surroundings } from '../service/surroundings.ts'

const MOST = 60

type RecentFile = { name: string; path: string; lastUsed: number; targetPath?: string; targetExt?: string }

/** The documents that the person opened last, as Windows keeps shortcuts to them; the newest first. */
export async function recentFiles(shell: Pick<Shell, 'shortcutTarget'>): Promise<RecentFile[]> {
  if (surroundings().platform !== 'win32') return []
  const folder = join(homedir(), 'AppData', 'Roaming', 'Microsoft', 'Windows', 'Recent')
  const names = (await readdir(folder).catch(() => [])).filter(name => name.endsWith('.lnk'))
  const found = await Promise.all(
    names.map(async name => {
      const path = join(folder, name)
      const stats = await stat(path).catch(() => undefined)
      // flat() below removes the empty array, so a vanished shortcut leaves no row.
      if (!stats) return []
      return [{ name: name.slice(0, -'.lnk'.length), path, lastUsed: stats.mtimeMs, ...(await targetOf(path, shell)) }]
    }),
  )
  return found
    .flat()
    .sort((a, b) => b.lastUsed - a.lastUsed)
    .slice(0, MOST)
}

/** Nothing for a folder, for an empty file and for one that is gone. */
async function targetOf(shortcut: string, shell: Pick<Shell, 'shortcutTarget'>) {
  try {
    const targetPath = shell.shortcutTarget(shortcut)
    if (!targetPath) return {}
    const stats = await stat(targetPath)
    if (stats.isDirectory() || stats.size === 0) return {}
    // The host's extname may not split at backslashes: without win32.basename, `C:\a.b\notes`
    // could give `.b\notes` instead of no extension.
    const targetExt = extname(win32.basename(targetPath)).toLowerCase()
    return { targetPath, ...(targetExt && { targetExt }) }
  } catch {
    return {}
  }
}
