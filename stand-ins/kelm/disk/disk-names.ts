import { existsSync, readdirSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import type { FileList } from '../../store/file-lists.ts'

/**
 * The names in the folders of a disk that folds letter case, each under its folded form. Such a disk finds a file under
 * names that are not its own, and a run that took one for another would replace or lose it.
 */
export type DiskNames = Map<string, Map<string, string>>
type OnDisk = { folder: string; diskNames: DiskNames | undefined }

/** Undefined for a disk that tells letter case. `dot` is the engine's folder, which has a name in small letters. */
export function namesOfDisk(dot: string): DiskNames | undefined {
  return existsSync(dot.replace(/[^/\\]+$/, name => name.toUpperCase())) ? new Map() : undefined
}

/** What the disk has in the place of a path, or of a folder above it, under a name that differs in letter case. */
export function inPlaceOf(copy: OnDisk, path: string): string | undefined {
  if (!copy.diskNames) return undefined
  let above = ''
  for (const name of path.split('/')) {
    const there = namesIn(copy, copy.diskNames, above).get(folded(name))
    const at = above === '' ? name : `${above}/${name}`
    if (there === undefined) return undefined
    if (there.normalize() !== name.normalize()) return at.slice(0, at.length - name.length) + there
    above = at
  }
  return undefined
}

function namesIn({ folder }: OnDisk, known: DiskNames, path: string): Map<string, string> {
  let names = known.get(path)
  if (names) return names
  names = new Map()
  try {
    for (const name of readdirSync(join(folder, path))) names.set(folded(name), name)
  } catch {
    // It is no folder, or is not there yet.
    return names
  }
  known.set(path, names)
  return names
}

export function noteWritten({ diskNames }: OnDisk, path: string): void {
  const name = path.slice(path.lastIndexOf('/') + 1)
  diskNames?.get(path.slice(0, Math.max(0, path.length - name.length - 1)))?.set(folded(name), name)
}

/** A path is gone, and the folders above it that it left empty. */
export function noteRemoved({ folder, diskNames }: OnDisk, path: string): void {
  for (let at = path; diskNames && at !== '' && !existsSync(join(folder, at)); ) {
    const above = at.slice(0, Math.max(0, at.lastIndexOf('/')))
    diskNames.delete(at)
    diskNames.get(above)?.delete(folded(at.slice(at.lastIndexOf('/') + 1)))
    at = above
  }
}

/** Gives a folder the letter case that a save has it in. */
export function respell(copy: OnDisk, there: string, path: string): void {
  const [from, to] = [join(copy.folder, there), join(copy.folder, path.slice(0, there.length))]
  renameSync(from, to)
  copy.diskNames?.clear()
  if (inPlaceOf(copy, path) !== there) return
  // Some disks take that for no change at all.
  renameSync(from, `${from}~`)
  renameSync(`${from}~`, to)
  copy.diskNames?.clear()
}

function folded(name: string): string {
  return name.normalize().toLowerCase()
}

/** macOS writes an accent as a letter of its own, and finds the file under either form; saves have the short one. */
export function savedName(name: string, list: FileList | undefined): string {
  if (process.platform !== 'darwin' || list?.files.has(name) || list?.folders.has(name)) return name
  return name.normalize()
}
