import { dirname, join } from 'node:path'
import { canBeHere } from '../../base/file-names.ts'
import { entriesOf, foldersAbove } from '../../base/files-and-folders.ts'
import { fileSystemIgnoresCase } from '../engine/vault-paths.ts'

/**
 * Tells which saved files the copy's disk can hold beside its others, and beside those asked for before. Saves come from
 * systems that allow more names, or tell them apart by letter case: written here, such a file would take another one's
 * place, or be one that nobody can open. `leaving` are files that make room.
 */
export function roomTest(root: string, leaving: readonly string[] = []): (path: string) => boolean {
  if (!fileSystemIgnoresCase(root)) return path => canBeHere(path)
  const isLeaving = new Map(leaving.map(path => [folded(path), path]))
  const spelled = new Map<string, string>()
  const read = new Set<string>()
  const readFolder = (folder: string) => {
    if (read.has(folder)) return
    read.add(folder)
    for (const { name } of entriesOf(join(root, folder))) {
      const path = folder === '.' ? name : `${folder}/${name}`
      if (isLeaving.get(folded(path)) !== path) spelled.set(folded(path), path.normalize())
    }
  }
  const isFree = (path: string) => {
    readFolder(dirname(path))
    const there = spelled.get(folded(path)) ?? path.normalize()
    spelled.set(folded(path), there)
    return there === path.normalize()
  }
  // A file may come back as one that leaves was called, or its folder, in other letter cases.
  const way = (path: string) => (isLeaving.has(folded(path)) ? [] : foldersAbove(path))
  return path => canBeHere(path) && [...way(path), path].every(isFree)
}

/** What two paths of a copy share that name one place on its disk. */
export function placeKey(root: string, path: string): string {
  return fileSystemIgnoresCase(root) ? folded(path) : path
}

function folded(path: string): string {
  return path.normalize().toLowerCase()
}
