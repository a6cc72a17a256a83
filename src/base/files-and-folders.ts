import {
  closeSync,
  constants,
  type Dirent,
  existsSync,
  fstatSync,
  lstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  rmdirSync,
  type Stats,
  statSync,
} from 'node:fs'
import { dirname, join, parse } from 'node:path'

/** Nothing for a file that cannot be examined, such as one deleted meanwhile. */
export function fileSize(path: string): number {
  try {
    return statSync(path).size
  } catch {
    return 0
  }
}

/** What the files under a folder weigh; what cannot be read is left out. */
export function dirBytes(folder: string): number {
  return entriesOf(folder).reduce((sum, entry) => {
    const path = join(folder, entry.name)
    return sum + (entry.isDirectory() ? dirBytes(path) : entry.isFile() ? fileSize(path) : 0)
  }, 0)
}

const MOST_ENTRIES = 250_000

export type SizeOnDisk = { bytes: number; files: number; isDir: boolean }

/** What a file or folder weighs, links not followed; a lower bound for a tree of over 250,000 entries. */
export function sizeOnDisk(path: string): SizeOnDisk {
  const size: SizeOnDisk = { bytes: 0, files: 0, isDir: attempt(() => statSync(path).isDirectory()) ?? false }
  const waiting = [path]
  for (let examined = 0; examined <= MOST_ENTRIES; examined++) {
    const entry = waiting.pop()
    if (entry === undefined) break
    const stats = attempt((): Stats => lstatSync(entry))
    if (!stats || stats.isSymbolicLink()) continue
    if (stats.isDirectory()) for (const name of attempt(() => readdirSync(entry)) ?? []) waiting.push(join(entry, name))
    else {
      size.bytes += stats.size
      size.files++
    }
  }
  return size
}

/** An entry that cannot be examined is passed over. */
function attempt<T>(read: () => T): T | undefined {
  try {
    return read()
  } catch {
    return undefined
  }
}

/** Whether this is the system's refusal for want of room. */
export function isDiskFull(error: unknown): boolean {
  return ['ENOSPC', 'EDQUOT'].includes((error as NodeJS.ErrnoException).code ?? '')
}

/** Far more than any file of ours holds. Of one that somebody made to be huge every reader would keep all at once. */
const MOST_BYTES = 256 * 1024 * 1024

/** What a file holds that lies in somebody's project under a name we know. Anything else of that name throws. */
export function readRegularFile(path: string): Buffer {
  const file = openToRead(path)
  try {
    const stats = fstatSync(file)
    if (!stats.isFile()) throw new Error(`${path} is not a file`)
    if (stats.size > MOST_BYTES) throw new Error(`${path} is too large to be read`)
    return readFileSync(file)
  } finally {
    closeSync(file)
  }
}

/** Opens what lies at a path, be it a pipe that nobody writes to: opening that otherwise waits for ever. */
export function openToRead(path: string): number {
  return openSync(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0))
}

/** What lies at a path, at the end of any links; nothing also where a file stands in place of a folder on the way there. */
export function statAt(path: string): Stats | undefined {
  return unlessNoFolder(() => statSync(path, { throwIfNoEntry: false }))
}

/** The same of a link itself. */
export function lstatAt(path: string): Stats | undefined {
  return unlessNoFolder(() => lstatSync(path, { throwIfNoEntry: false }))
}

/** Whether a copy can take something along: pipes and sockets end one, hold nothing, and are made anew by their programs. */
export function canBeCopied(path: string): boolean {
  const found = lstatAt(path)
  return !found?.isFIFO() && !found?.isSocket()
}

/** What tells a file from all others on its drive; on Windows it is too long for a plain number. */
export function idAt(path: string): bigint | undefined {
  return unlessNoFolder(() => statSync(path, { bigint: true, throwIfNoEntry: false }))?.ino
}

function unlessNoFolder<Found>(look: () => Found | undefined): Found | undefined {
  try {
    return look()
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOTDIR') return undefined
    throw error
  }
}

/** The administrators of a Mac, to whom the folders of installed programs belong there. */
const MAC_ADMINS = 80

/**
 * Whether only this user, the system's own and the owner of a program that runs anyway can change what lies at a path,
 * so that nobody else may have put a program there. Windows tells nothing of it this way.
 */
export function isOnlyOurs(path: string, running?: string): boolean {
  const user = process.getuid?.()
  if (user === undefined) return true
  const found = attempt(() => statSync(path))
  if (!found || ![user, 0, running === undefined ? user : statSync(running).uid].includes(found.uid)) return false
  const isGroupOurs = found.uid === 0 || found.gid === process.getgid?.() || found.gid === MAC_ADMINS
  return (found.mode & 0o002) === 0 && (isGroupOurs || (found.mode & 0o020) === 0)
}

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

/** Whether a path leads to a folder. What can't be looked at is none. */
export function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory()
  } catch {
    return false
  }
}

/** The same of one that can be opened: on macOS an application is a folder, too, which that would start. */
export function isPlainFolder(path: string): boolean {
  return isFolder(path) && !/\.app[/\\]*$/i.test(path)
}

/**
 * Makes a folder that a person named, with those above it; answers the outermost one made. One by one, as Node's own way
 * never ends in a place that takes no folders, such as /proc.
 */
export function makeFolders(path: string): string | undefined {
  // Windows refuses to make the top of a drive, though it is there.
  if (statAt(path)?.isDirectory()) return undefined
  const above = dirname(path) === path ? undefined : makeFolders(dirname(path))
  try {
    mkdirSync(path)
  } catch (error) {
    // Somebody else may have made it just now.
    if (statAt(path)?.isDirectory()) return above
    throw error
  }
  return above ?? path
}

/** Removes a folder and those above it, up to `root`, as far as nothing is left in them. Both are absolute. */
export function dropEmptyFolders(root: string, folder: string): void {
  try {
    for (let at = folder; at !== root; at = dirname(at)) rmdirSync(at)
  } catch {
    // It holds something else.
  }
}

/** The folders that a path with "/" between its parts lies in, the outermost first. */
export function foldersAbove(path: string): string[] {
  const folders: string[] = []
  for (let end = path.indexOf('/', 1); end > 0; end = path.indexOf('/', end + 1)) folders.push(path.slice(0, end))
  return folders
}

const TRIES = 999

/** The name, or the first free one made of it, for a file put into a folder. */
export function freeName(folder: string, name: string): string {
  // A link that leads nowhere takes its name too.
  const isFree = (candidate: string) => !lstatSync(join(folder, candidate), { throwIfNoEntry: false })
  if (isFree(name)) return name
  // ".env" has no extension: as "-2.env" it would be shared.
  const { name: base, ext: end } = parse(name)
  for (let n = 2; n <= TRIES; n++) {
    const next = `${base}-${n}${end}`
    if (isFree(next)) return next
  }
  return `${base}-${Date.now()}${end}`
}

/** Whether something was not written as the drive has no such names: those made for other systems refuse some. */
export function isNameRefused(error: unknown): boolean {
  const { code = '', dest, path = '' } = error as NodeJS.ErrnoException & { dest?: string }
  return NAME_REFUSED.has(code) && existsSync(dirname(dest ?? path))
}

const NAME_REFUSED = new Set(['EINVAL', 'ENOENT', 'EILSEQ', 'ENAMETOOLONG'])
