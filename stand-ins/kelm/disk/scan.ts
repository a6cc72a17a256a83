import { type Dirent, readdirSync } from 'node:fs'
import { VIEW_START, type ViewState } from '../../../src/vault/rules/view-matcher.ts'
import { type FileEntry, type FileList, fileAt, filesBelow, folderAt, readList } from '../../store/file-lists.ts'
import { isMistakable, isOwnName } from '../../store/guarded-folders.ts'
import { hashOf } from '../../store/hashes.ts'
import { measureFile } from '../../store/pieces.ts'
import { type ContentRules, inView, outOfViewWhole, viewOf } from '../content-rules.ts'
import { type Copy, DOT } from '../copy.ts'
import { wasBrought } from '../filled-links.ts'
import { workingFiles } from '../position.ts'
import { type ClosedFiles, closedFiles, keepClosedFiles, noteAccess } from './closed-files.ts'
import { entryAt, hashOnDisk, isFolderOfOurs, isOtherProject } from './disk-files.ts'
import { savedName } from './disk-names.ts'
import { type FileLook, isFile, lookIn } from './file-looks.ts'
import { executableAt } from './file-mode.ts'
import { printOfFolder } from './folder-print.ts'
import { lookAhead, OPEN, STILL, STILL_WITHOUT_FOLDERS } from './look-ahead.ts'
import { isAsSeen, keepSeen, type SeenFolder, seenFolder, seenNow } from './seen.ts'
import { keepStill, type StillFolders, stillFolders } from './still-folders.ts'

/** A path whose file on disk is not that of the working save. */
export type DiskChange = { path: string; before: FileEntry | undefined; after: DiskFile | undefined }
/** `executable` is undefined where neither the disk nor the save tells it. */
export type DiskFile = { hash: string; size: number; executable: boolean | undefined }

/**
 * A file or folder that no save can take: the system lets nobody read it (what a save holds of it stays as it is), its
 * name is no text or one that some system takes for a guarded folder's, it is a link, a project of its own, or lies in a
 * folder that another project fills.
 */
export type Unsavable = { path: string; why: 'unreadable' | 'name' | 'link' | 'project' | 'filled' }

export type Reader = {
  /** Reads a file's content and answers its hash; staging keeps the content on the way. */
  read(path: string, size: number): { hash: string; size: number }
  /** Whether content known from an earlier look must be read again. */
  mustRead(hash: string): boolean
}

export const LOOK: Reader = { read: measureFile, mustRead: () => false }

type Scan = {
  changes: DiskChange[]
  unsavable: Unsavable[]
  /** Folders that are projects of their own. */
  otherProjects: string[]
  /** To be kept by whoever may write to the store. */
  seen: Map<string, SeenFolder>
  still: Map<string, string | undefined>
  closed: ClosedFiles
}

/**
 * Compares files on disk with the working save: the whole copy (`''`), or a file or folder of it. What the save has where
 * a link stands is not known to be gone, as its person may have moved the folder to another drive; unless `linksHide` is
 * false, for who puts it back.
 */
export function scan(
  copy: Copy,
  rules: ContentRules,
  files: string,
  paths: readonly string[],
  reader: Reader = LOOK,
  linksHide = true,
): Scan {
  const found = nothingFound(copy)
  const scanner: Scanner = { copy, rules, rulesHash: hashOf(rules.text), reader, found, linksHide }
  for (const path of paths) scanPath(scanner, files, path)
  return found
}

function nothingFound(copy: Copy): Scan {
  return {
    changes: [],
    unsavable: [],
    otherProjects: [],
    seen: new Map(),
    still: new Map(),
    closed: closedFiles(copy),
  }
}

/** Compares a folder that another project fills with what that project has there. */
export function scanFilled(copy: Copy, rules: ContentRules, folder: string, files: string): Scan {
  const found = nothingFound(copy)
  const scanner = { copy, rules, rulesHash: hashOf(rules.text), reader: LOOK, found, linksHide: true }
  scanWholeFolder(scanner, folder, files, VIEW_START)
  return found
}

export function keepScan(copy: Copy, found: Scan): void {
  for (const [folder, seen] of found.seen) keepSeen(copy.store, folder, seen)
  for (const [folder, print] of found.still) keepStill(copy.store, folder, print)
  keepClosedFiles(copy, found.closed)
}

type Scanner = {
  copy: Copy
  rules: ContentRules
  rulesHash: string
  reader: Reader
  found: Scan
  linksHide: boolean
}
type FolderScanner = Scanner & { still: StillFolders; ahead: (folder: string) => number }

function scanPath(scanner: Scanner, files: string, path: string): void {
  const { copy, rules, found } = scanner
  if (path === '') {
    scanWholeFolder(scanner, '', files, VIEW_START)
    return
  }
  const names = path.split('/')
  let view = VIEW_START
  let above = ''
  for (const name of names.slice(0, -1)) {
    above = above === '' ? name : `${above}/${name}`
    if (isOwnName(name) || rules.notOurs.has(above)) return
    view = viewOf(rules.view, view, above, name, true)
    if (!isFolderOfOurs(copy, above)) {
      const hidden = isOtherProject(copy, above) || (scanner.linksHide && entryAt(copy, above)?.isSymbolicLink())
      if (!hidden) lose(scanner, files, path)
      return
    }
    // Where the save has a file of that name, the folder has taken its place.
    const before = fileAt(copy.store, files, above)
    if (before && inView(rules, above)) found.changes.push({ path: above, before, after: undefined })
  }
  const name = names.at(-1)!
  if (isNobodys(name) || rules.notOurs.has(path)) return
  const stats = entryAt(copy, path)
  if (stats?.isDirectory()) {
    const list = folderAt(copy.store, files, path)?.list
    const tracked = fileAt(copy.store, files, path)
    if (tracked) found.changes.push({ path, before: tracked, after: undefined })
    scanWholeFolder(scanner, path, list, viewOf(rules.view, view, path, name, true))
    return
  }
  if (!stats?.isFile()) {
    if (stats?.isSymbolicLink()) noteLink(scanner, path, viewOf(rules.view, view, path, name, false))
    if (!(scanner.linksHide && stats?.isSymbolicLink())) lose(scanner, files, path)
    return
  }
  if (folderAt(copy.store, files, path)) lose(scanner, files, `${path}/`)
  const before = fileAt(copy.store, files, path)
  if (viewOf(rules.view, view, path, name, false).excluded || (!before && rules.ignored(path, false))) return
  const folder = path.slice(0, -name.length - 1)
  const seen = found.seen.get(folder) ?? seenFolder(copy.store, folder)
  const after = lookAt(scanner, path, stats, seen, seen, before)
  found.seen.set(folder, seen)
  noteFile(scanner, path, before, after)
}

function noteFile(
  { rules, found }: Scanner,
  path: string,
  before: FileEntry | undefined,
  after: DiskFile | undefined,
): void {
  if (after && isChanged(before, after) && rules.leftOut.get(path) !== after.hash)
    found.changes.push({ path, before, after })
}

/** What some external and network drives keep of a file that was deleted while a program has it open; it goes by itself. */
const DELETED_WHILE_OPEN = /^\.(?:fuse_hidden|nfs)[0-9a-f]{16,}$/
const isNobodys = (name: string): boolean => isOwnName(name) || DELETED_WHILE_OPEN.test(name)

/** Every file that the save has at this path, or below it, is gone from the disk. */
function lose({ copy, rules, found }: Scanner, files: string, path: string): void {
  const file = fileAt(copy.store, files, path)
  if (file) loseFile(rules, found, path, file)
  const folder = folderAt(copy.store, files, path)
  if (folder) loseFolder(rules, found, filesBelow(copy.store, folder.list, `${path.replace(/\/$/, '')}/`))
}

function loseFolder(rules: ContentRules, found: Scan, files: Iterable<[string, FileEntry]>): void {
  for (const [path, before] of files) loseFile(rules, found, path, before)
}

function loseFile(rules: ContentRules, found: Scan, path: string, before: FileEntry): void {
  if (inView(rules, path) && rules.leftOut.get(path) !== null) found.changes.push({ path, before, after: undefined })
}

function scanWholeFolder(scanner: Scanner, folder: string, files: string | undefined, view: ViewState): void {
  const { copy, rulesHash, found } = scanner
  const still = stillFolders(copy.store, rulesHash, folder)
  scanFolder({ ...scanner, still, ahead: lookAhead(copy.folder, still) }, folder, files, view)
  // What the scan of the whole copy has not come by is gone.
  if (folder === '') for (const gone of still.keys()) found.still.set(gone, undefined)
}

function scanFolder(scanner: FolderScanner, folder: string, files: string | undefined, view: ViewState): void {
  const { copy, rules, found } = scanner
  const { store } = copy
  const prefix = folder === '' ? '' : `${folder}/`
  const still = scanner.still.get(folder)
  scanner.still.delete(folder)
  const ahead = still?.startsWith(`${files} `) ? scanner.ahead(folder) : OPEN
  if (ahead === STILL_WITHOUT_FOLDERS) return
  let entries: Dirent[]
  let look: ReturnType<typeof printOfFolder> | undefined
  try {
    entries = readdirSync(prefix === '' ? copy.folder : `${copy.folder}/${folder}`, { withFileTypes: true })
    if (ahead !== STILL)
      look = printOfFolder(
        `${copy.folder}/${prefix}`,
        entries.map(entry => entry.name),
      )
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    if (isNoText(folder)) found.unsavable.push({ path: folder, why: 'name' })
    else if (code !== 'ENOENT' && code !== 'ENOTDIR') found.unsavable.push({ path: folder, why: 'unreadable' })
    else if (files !== undefined) loseFolder(rules, found, filesBelow(store, files, prefix))
    return
  }
  const holds = (name: string) => entries.some(entry => entry.name === name)
  if (folder !== '' && (holds(DOT) || (files === undefined && holds(MANIFEST) && isStranger(copy, folder)))) {
    found.otherProjects.push(folder)
    if (!rules.ignored(folder, true)) found.unsavable.push({ path: folder, why: 'project' })
    return
  }
  const print = look?.print && `${files} ${look.print}`
  const isStill = !look || (print !== undefined && print === still)
  if (isStill && !entries.some(entry => entry.isDirectory())) return
  const list = files === undefined ? undefined : readList(store, files)
  const findings = () => found.changes.length + found.unsavable.length
  const foundAbove = findings()
  let foundBelow = 0
  const seen: SeenFolder = isStill ? new Map() : seenFolder(store, folder)
  const now: SeenFolder = new Map()
  const filesHere = new Set<string>()
  const foldersHere = new Set<string>()
  let fresh = false
  let hides = false
  for (const [at, entry] of entries.entries()) {
    if (isStill && !entry.isDirectory()) continue
    const name = savedName(entry.name, list)
    const path = prefix + name
    if (isMistakable(name) && !rules.ignored(path, entry.isDirectory())) found.unsavable.push({ path, why: 'name' })
    if (isNobodys(name)) continue
    if (entry.isDirectory()) {
      if (rules.notOurs.has(path)) continue
      const below = list?.folders.get(name)?.list
      foldersHere.add(name)
      const belowView = viewOf(rules.view, view, path, name, true)
      if (outOfViewWhole(rules.view, belowView)) continue
      if (below === undefined && rules.ignoredWhole(path)) continue
      const before = findings()
      scanFolder(scanner, path, below, belowView)
      foundBelow += findings() - before
      continue
    }
    if (entry.isSymbolicLink()) {
      noteLink(scanner, path, viewOf(rules.view, view, path, name, false))
      if (list?.files.has(name) || list?.folders.has(name)) hides = true
      if (scanner.linksHide) for (const names of [filesHere, foldersHere]) names.add(name)
    }
    if (!entry.isFile()) continue
    const before = list?.files.get(name)
    filesHere.add(name)
    if (rules.notOurs.has(path)) continue
    if (!before && rules.ignored(path, false)) continue
    if (viewOf(rules.view, view, path, name, false).excluded) continue
    const stats = (look && lookIn(look.looks, at)) ?? entryAt(copy, path)
    if (!stats || !isFile(stats)) {
      if (!stats && isNoText(path)) found.unsavable.push({ path, why: 'name' })
      filesHere.delete(name)
      continue
    }
    const after = lookAt(scanner, path, stats, seen, now, before)
    noteFile(scanner, path, before, after)
    if (now.get(name) !== seen.get(name)) fresh = true
  }
  if (isStill) return
  if (fresh || now.size !== seen.size) found.seen.set(folder, now)
  if (list) findLost(scanner, prefix, list, { files: filesHere, folders: foldersHere, view })
  if (print !== undefined && !hides && findings() - foundBelow === foundAbove)
    found.still.set(folder, `${scanner.rulesHash} ${print}`)
}

/** The file in which a project says its name. */
const MANIFEST = '.velloran.json'

/**
 * Whether a new folder is a project of its own, whose history was cleaned away: its people would be others than this one's. One
 * that this project had already, or that another one filled, was only moved or copied.
 */
function isStranger(copy: Copy, folder: string): boolean {
  const manifest = hashOnDisk(copy, `${folder}/${MANIFEST}`)
  if (manifest === undefined || wasBrought(copy, MANIFEST, manifest)) return false
  for (const [path, { hash }] of filesBelow(copy.store, workingFiles(copy)))
    if (hash === manifest && path.endsWith(`/${MANIFEST}`)) return false
  return true
}

/** What the save has in a folder and the disk has not. */
function findLost(
  { copy, rules, found }: Scanner,
  prefix: string,
  list: FileList,
  here: { files: Set<string>; folders: Set<string>; view: ViewState },
): void {
  for (const [name, before] of list.files) {
    const path = prefix + name
    if (here.files.has(name) || viewOf(rules.view, here.view, path, name, false).excluded) continue
    loseFile(rules, found, path, before)
  }
  for (const [name, below] of list.folders) {
    if (here.folders.has(name) || rules.notOurs.has(prefix + name)) continue
    loseFolder(rules, found, filesBelow(copy.store, below.list, `${prefix}${name}/`))
  }
}

/** A link may stand for a folder, so rules for folders keep it out as well. */
function noteLink({ rules, found }: Scanner, path: string, view: ViewState): void {
  if (view.excluded || rules.notOurs.has(path) || rules.ignored(path, false) || rules.ignored(path, true)) return
  found.unsavable.push({ path, why: 'link' })
}

/** A name that is no text cannot be kept, and nothing is found under it; the file or folder is there all the same. */
function isNoText(name: string): boolean {
  return name.includes('\uFFFD')
}

export function isChanged(before: FileEntry | undefined, after: DiskFile): boolean {
  return before?.hash !== after.hash || (before.executable === true) !== (after.executable ?? false)
}

/** What a file holds: as seen before when nothing about it changed, else read. */
function lookAt(
  scanner: Scanner,
  path: string,
  stats: FileLook,
  seen: SeenFolder,
  now: SeenFolder,
  saved: FileEntry | undefined,
): DiskFile | undefined {
  const name = path.slice(path.lastIndexOf('/') + 1)
  const executable = executableAt(scanner.copy, stats, saved && saved.executable === true)
  const known = seen.get(name)
  if (known && isAsSeen(stats, known) && (known[4] === saved?.hash || !scanner.reader.mustRead(known[4]))) {
    now.set(name, known)
    return { hash: known[4], size: stats.size, executable }
  }
  noteAccess(scanner.found.closed, path, stats.mode)
  try {
    const { hash, size } = scanner.reader.read(`${scanner.copy.folder}/${path}`, stats.size)
    const record = size === stats.size ? seenNow(name, stats, hash) : undefined
    if (record) now.set(name, record)
    else now.delete(name)
    return { hash, size, executable }
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    if (code === undefined || code === 'ENOSPC' || code.startsWith('SQLITE')) throw error
    // A file that has just gone is looked at again by the next run, as one that cannot be read is.
    if (code !== 'ENOENT') scanner.found.unsavable.push({ path, why: 'unreadable' })
    return undefined
  }
}
