/*
 * Answers where a kind of personal folder lies. Home and application data are settled first, and
 * other systems than Linux get a fixed name below home. On Linux the person's `user-dirs.dirs` is
 * asked before that fixed name is used.
 */
import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { settingsFolder } from '../../base/program-folders.ts'
import type { Facts } from '../desktop.ts'

type Name = Parameters<Facts['folder']>[0]

const USUAL: Record<Exclude<Name, 'home' | 'application data'>, string> = {
  pictures: 'Pictures',
  downloads: 'Downloads',
  documents: 'Documents',
  desktop: 'Desktop',
  videos: 'Videos',
}
/** As the freedesktop file of user folders names them. */
const FREEDESKTOP: typeof USUAL = {
  pictures: 'PICTURES',
  downloads: 'DOWNLOAD',
  documents: 'DOCUMENTS',
  desktop: 'DESKTOP',
  videos: 'VIDEOS',
}

/** Where the person's own files of a kind lie. */
export function userFolder(name: Name, platform = process.platform, env = process.env): string {
  const home = homedir()
  if (name === 'home') return home
  if (name === 'application data') return settingsFolder(platform, env)
  if (platform === 'darwin' && name === 'videos') return join(home, 'Movies')
  if (platform !== 'linux') return join(home, USUAL[name])
  const listed = listedFolder(settingsFolder(platform, env), FREEDESKTOP[name])
  // Only a whole leading `$HOME` is replaced: `$HOME/Bilder` becomes a path below home, while
  // `$HOMEWORK` stays as it is.
  return listed?.replace(/^\$HOME(?=\/|$)/, home) ?? join(home, USUAL[name])
}

function listedFolder(configuration: string, kind: string): string | undefined {
  try {
    const text = readFileSync(join(configuration, 'user-dirs.dirs'), 'utf8')
    // With the `m` flag `^` matches at each line's start, so a line commented out with `#` doesn't
    // count.
    return new RegExp(`^XDG_${kind}_DIR="(.+)"`, 'm').exec(text)?.[1]
  } catch {
    return undefined
  }
}
