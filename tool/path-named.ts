import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { entriesOf, statAt } from '../src/base/files-and-folders.ts'
import { pathKinds } from '../src/vault/copy/files/file-hashes.ts'
import { fileSystemIgnoresCase } from '../src/vault/engine/vault-paths.ts'
import { vaultPosition } from '../src/vault/history/position.ts'
import { fileHistoryPage, projectStatus } from '../src/vault/read-verbs.ts'
import { shown } from './answer.ts'
import { type Changed, changedFiles } from './changed-files.ts'

/** A path that is not on disk as a save spells it, the copy's own unless one is named. */
export async function spelledAsSaved(root: string, path: string, save?: string): Promise<string> {
  if (existsSync(join(root, path)) || hasOneForm(path, fileSystemIgnoresCase(root))) return path
  const from = save ?? (await vaultPosition(root))?.revision
  const changed = from ? await changedFiles(root, from, await projectStatus(root)) : undefined
  return changed?.ok ? spelledAmong(root, path, changed.files) : path
}

/** The same by what differs between the save and the disk: what is gone from there is among it. */
export function spelledAmong(root: string, path: string, changed: Changed[]): string {
  if (existsSync(join(root, path))) return path
  const foldsCase = fileSystemIgnoresCase(root)
  const depth = path.split('/').length
  const names = changed.flatMap(file => [file.path, file.from ?? file.path])
  const places = names.map(name => name.split('/').slice(0, depth).join('/'))
  const alike = places.filter(place => alikeForm(place, foldsCase) === alikeForm(path, foldsCase))
  return alike.includes(path) ? path : (alike[0] ?? path)
}

/**
 * Names from a Mac may hold their accents in another Unicode form than keyboards write, and look just the same. Where the
 * disk folds letter case, people type it as they like.
 */
export function spelledOnDisk(root: string): (names: string[]) => string[] {
  const foldsCase = fileSystemIgnoresCase(root)
  // A shell may name every file of a large folder.
  const read = new Map<string, Map<string, string>>()
  const spellingsIn = (folder: string) => {
    const names = entriesOf(folder).map(entry => entry.name)
    const spellings = new Map([
      ...names.map(name => [alikeForm(name, foldsCase), name] as const),
      ...names.map(name => [name, name] as const),
    ])
    read.set(folder, spellings)
    return spellings
  }
  return names => {
    let folder = root
    return names.map(name => {
      const alike = hasOneForm(name, foldsCase) ? undefined : (read.get(folder) ?? spellingsIn(folder))
      const there = alike?.get(name) ?? alike?.get(alikeForm(name, foldsCase)) ?? name
      folder = join(folder, there)
      return there
    })
  }
}

/** Whether a name can be spelled in no other way. */
function hasOneForm(name: string, foldsCase: boolean): boolean {
  return !foldsCase && name.normalize('NFD') === name.normalize()
}

/** What two names share that look alike, or that the disk takes for one. */
function alikeForm(name: string, foldsCase: boolean): string {
  return foldsCase ? name.normalize().toLowerCase() : name.normalize()
}

/** Whether a path is here, or was in a save: a partial copy lacks what people name. */
export async function isKnown(root: string, path: string): Promise<boolean> {
  return existsSync(join(root, path)) || (await isFolder(root, path)) || (await wasSaved(root, path))
}

/** Whether any save holds a file, also one that is gone since. */
export async function wasSaved(root: string, path: string): Promise<boolean> {
  const { entries } = await fileHistoryPage(root, path, { limit: 1, gone: true, merged: true })
  return entries.length > 0
}

/** Whether a path is a folder of the project; a partial copy may have it only in its save. */
export async function isFolder(root: string, path: string): Promise<boolean> {
  const here = statAt(join(root, path))
  return here ? here.isDirectory() : (await pathKinds(root, [path]))?.get(path) === true
}

/** Said where a file is meant. */
export const folderWords = (path: string): string => `${shown(path)} is a folder: name one of its files`
