import { closeSync, mkdirSync, openSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { fieldsOf, textsIn } from '../../base/json-of.ts'
import { dataFolder } from '../../base/program-folders.ts'
import { readableText } from '../../base/readable-text.ts'
import { isRecent } from '../../base/recent.ts'
import { replaceFile } from '../../base/replace-file.ts'
import { keyOf, withoutEnd } from './protected-places.ts'

const MODES = ['ask', 'declined', 'folders', 'everything'] as const
const FULL_DISK_TTL_MS = 5000

/** What the person chose, once, about the places that macOS protects. */
export type SearchAccess = { mode: (typeof MODES)[number]; folders: string[] }
/** The same for the page: `needed` where a choice applies, `offer` where it should be offered. */
export type SearchAccessState = SearchAccess & { needed: boolean; fullDisk: boolean; offer: boolean }

const NO_ANSWER: SearchAccess = Object.freeze({ mode: 'ask', folders: [] })

/** The list of programs with Full Disk Access in the system's settings. */
export const FULL_DISK_SETTINGS_URL = 'x-apple.systempreferences:com.apple.preference.security?Privacy_AllFiles'

let read: { file: string; changed: number; access: SearchAccess } | undefined
let probed: { at: number; fullDisk: boolean } | undefined

/** The stored choice, read again only when its file changed: other programs that search share it. */
export function currentAccess(file = accessFile()): SearchAccess {
  const changed = statSync(file, { throwIfNoEntry: false })?.mtimeMs
  if (changed === undefined) return NO_ANSWER
  if (read?.file !== file || read.changed !== changed) read = { file, changed, access: readAccess(file) }
  return read.access
}

export function readAccess(file = accessFile()): SearchAccess {
  const { mode, folders } = fieldsOf(readableText(file) ?? '')
  return {
    mode: MODES.find(word => word === mode) ?? 'ask',
    folders: textsIn(folders).filter(Boolean),
  }
}

export function writeAccess(access: SearchAccess, file = accessFile()): SearchAccess {
  const folders = [...new Set(access.folders.map(folder => withoutEnd(folder) || '/'))]
  const written = { mode: access.mode, folders }
  mkdirSync(dirname(file), { recursive: true })
  replaceFile(file, JSON.stringify(written, null, 2))
  read = undefined
  return written
}

/** The choice with more folders allowed. */
export function withFolders(access: SearchAccess, added: string[]): SearchAccess {
  const folders = [...access.folders]
  for (const folder of added) if (!folders.some(known => keyOf(known) === keyOf(folder))) folders.push(folder)
  return { mode: access.mode === 'everything' ? 'everything' : 'folders', folders }
}

/** Both installs of the application and the agents' tools read this one file. */
export function accessFile(): string {
  return join(dataFolder(), 'velloran', 'search-access.json')
}

export function accessState(now: {
  platform: NodeJS.Platform
  access: SearchAccess
  fullDisk: boolean
}): SearchAccessState {
  const { mode, folders } = now.access
  if (now.platform !== 'darwin') return { needed: false, mode, folders, fullDisk: true, offer: false }
  const offer = !now.fullDisk && (mode === 'ask' || mode === 'everything')
  return { needed: true, mode, folders, fullDisk: now.fullDisk, offer }
}

/** Whether this process may read everything, asked of the system at most every 5 s. */
export function currentFullDisk(force = false, platform = process.platform): boolean {
  if (platform !== 'darwin') return true
  if (force || !probed || !isRecent(probed.at, FULL_DISK_TTL_MS))
    probed = { at: Date.now(), fullDisk: hasFullDiskAccess(platform) }
  return probed.fullDisk
}

function hasFullDiskAccess(platform = process.platform): boolean {
  return platform !== 'darwin' || fullDiskProbes(homedir()).some(opens)
}

/** Only a program with Full Disk Access can open the system's own record of who has it. */
function fullDiskProbes(home: string): string[] {
  const record = 'Library/Application Support/com.apple.TCC/TCC.db'
  return [`/${record}`, `${home}/${record}`]
}

export function resetForTests(): void {
  read = undefined
  probed = undefined
}

function opens(file: string): boolean {
  try {
    closeSync(openSync(file, 'r'))
    return true
  } catch {
    return false
  }
}
