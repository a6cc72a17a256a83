import { closeSync, mkdirSync, openSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { fieldsOf, textsIn } from '../base/json-of.ts'
import { dataFolder } from '../base/program-folders.ts'
import { readableText } from '../base/readable-text.ts'
import { replaceFile } from '../base/replace-file.ts'
import { SLASHES_AT_END } from '../base/texts.ts'
import { isRecent } from '../base/times.ts'
import type { Person } from '../channels/person.ts'
import type { Shell } from '../desktop/desktop.ts'

const MODES = ['ask', 'declined', 'folders', 'everything'] as const
const FULL_DISK_TTL_MS = 5000

/** What the person chose, once, about the places that macOS protects. */
type SearchAccess = { mode: (typeof MODES)[number]; folders: string[] }
/** The same for the page: `needed` where a choice applies, `offer` where it should be offered. */
type SearchAccessState = SearchAccess & { needed: boolean; fullDisk: boolean; offer: boolean }

const NO_ANSWER: SearchAccess = Object.freeze({ mode: 'ask', folders: [] })

/** The list of programs with Full Disk Access in the system's settings. */
const FULL_DISK_SETTINGS_URL = 'x-apple.systempreferences:com.apple.preference.security?Privacy_AllFiles'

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

function accessState(now: { platform: NodeJS.Platform; access: SearchAccess; fullDisk: boolean }): SearchAccessState {
  const { mode, folders } = now.access
  if (now.platform !== 'darwin') return { needed: false, mode, folders, fullDisk: true, offer: false }
  const offer = !now.fullDisk && (mode === 'ask' || mode === 'everything')
  return { needed: true, mode, folders, fullDisk: now.fullDisk, offer }
}

/** Whether this process may read everything, asked of the system at most every 5 s. */
function currentFullDisk(force = false, platform = process.platform): boolean {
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

/** What searching and unasked browsing may read. */
export type SearchReadFilter = {
  mayRead(path: string): boolean
  /** What a walk of the home folder leaves out. */
  prune: string[]
  /** Allowed folders in what it leaves out, which it visits all the same. */
  extraRoots: string[]
  /** Whether anything can be refused at all. */
  withholds: boolean
  home: string
}

/** The filter as the person's choice and the system have it at this moment. */
export function liveGate(): SearchReadFilter {
  const { platform } = process
  const home = homedir()
  if (platform !== 'darwin') return makeGate({ platform, home, access: { mode: 'ask', folders: [] }, fullDisk: true })
  return makeGate({ platform, home, access: currentAccess(), fullDisk: currentFullDisk(false, platform) })
}

export function makeGate(now: {
  platform: NodeJS.Platform
  home: string
  access: SearchAccess
  fullDisk: boolean
}): SearchReadFilter {
  const { home } = now
  if (now.platform !== 'darwin' || now.fullDisk)
    return { mayRead: () => true, prune: [], extraRoots: [], withholds: false, home }

  const allowed = now.access.folders.filter(folder => folder.startsWith('/'))
  // One that is allowed whole is walked with the home folder.
  const prune = protectedPlaces(home)
    .map(place => place.root)
    .filter(root => isInside(root, home) && !allowed.some(folder => keyOf(folder) === keyOf(root)))
  return {
    mayRead(path) {
      const place = placeOf(path, home)
      return !place || allowed.some(folder => isInside(folder, place.root) && isInside(path, folder))
    },
    prune,
    extraRoots: allowed
      .filter(folder => placeOf(folder, home))
      .filter(folder => !isInside(folder, home) || prune.some(root => isInside(folder, root))),
    withholds: true,
    home,
  }
}

/** A place that macOS opens to a program only when the person allows it. */
type ProtectedPlace = { label: string; root: string }

const PHOTOS = 'Photos library'

function protectedPlaces(home: string): ProtectedPlace[] {
  return [
    { label: 'Desktop', root: `${home}/Desktop` },
    { label: 'Documents', root: `${home}/Documents` },
    { label: 'Downloads', root: `${home}/Downloads` },
    { label: 'iCloud Drive', root: `${home}/Library/Mobile Documents` },
    { label: 'cloud drives', root: `${home}/Library/CloudStorage` },
    { label: "other apps' data", root: `${home}/Library/Containers` },
    { label: "other apps' data", root: `${home}/Library/Group Containers` },
    { label: 'removable and network volumes', root: '/Volumes' },
  ]
}

/** The protected place that a path lies in, by whichever of its two names macOS knows the path. */
function placeOf(path: string, home: string): ProtectedPlace | null {
  const plain = path.replace(/^\/System\/Volumes\/Data(?=\/)/i, '')
  const place = protectedPlaces(home).find(({ root }) => isInside(plain, root))
  if (place) return place
  const photos = /^.*?\.photoslibrary(?=\/|$)/i.exec(plain)
  return photos ? { label: PHOTOS, root: photos[0] } : null
}

function isInside(path: string, root: string): boolean {
  const above = keyOf(root)
  const key = keyOf(path)
  return above !== '' && (key === above || key.startsWith(`${above}/`))
}

/** The names of the places that hold any of the paths, each once. */
export function withheldLabels(paths: string[], home: string): string[] {
  const met = new Set(paths.map(path => placeOf(path, home)?.label))
  const labels = new Set([...protectedPlaces(home).map(place => place.label), PHOTOS])
  return [...labels].filter(label => met.has(label))
}

/** "Desktop, Documents and Downloads". */
export function sayList(labels: string[]): string {
  const last = labels.at(-1) ?? ''
  return labels.length < 2 ? last : `${labels.slice(0, -1).join(', ')} and ${last}`
}

/** macOS folds letter case. */
const keyOf = (path: string) => withoutEnd(path).toLowerCase()

const withoutEnd = (path: string) => path.replace(SLASHES_AT_END, '')

/** What search may read on this Mac, as the system and the person's choice have it now. */
export function searchAccessNow(platform = process.platform): SearchAccessState {
  const fullDisk = currentFullDisk(true, platform)
  let access = readAccess()
  if (platform === 'darwin' && fullDisk && access.mode !== 'everything')
    access = writeAccess({ ...access, mode: 'everything' })
  return accessState({ platform, access, fullDisk })
}

/** The person wants everything searched: the system's settings open where they allow it. */
export function allowFullDisk(shell: Pick<Shell, 'openAddress'>, platform = process.platform): SearchAccessState {
  if (platform === 'darwin') {
    writeAccess({ ...readAccess(), mode: 'everything' })
    shell.openAddress(FULL_DISK_SETTINGS_URL).catch(() => {})
  }
  return searchAccessNow(platform)
}

export async function allowFolders(
  person: Pick<Person, 'choose'>,
  platform = process.platform,
): Promise<SearchAccessState> {
  if (platform !== 'darwin') return searchAccessNow(platform)
  const folders = await person.choose({
    what: 'folder',
    several: true,
    title: 'Folders to search',
    message: 'Choose the folders search may read. Select several with Command.',
    button: 'Include',
    start: homedir(),
  })
  if (folders.length > 0) writeAccess(withFolders(readAccess(), folders))
  return searchAccessNow(platform)
}

export function declineAccess(platform = process.platform): SearchAccessState {
  if (platform === 'darwin') writeAccess({ ...readAccess(), mode: 'declined' })
  return searchAccessNow(platform)
}
