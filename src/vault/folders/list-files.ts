import { basename, join } from 'node:path'
import { entriesOf, fileSize } from '../../base/files-and-folders.ts'
import { buildTree, type FolderTree } from '../../base/folder-tree.ts'
import { projectsNow } from '../projects/projects-file.ts'

type ListedFile = { name: string; isDir: boolean; size: number }

const MOST = 500
const OWN = new Set(['.quarn', '.quarnignore', '.velloran.json'])

/** The direct entries of a project's folder, folders first, then by name. */
export function listFiles(path: string): ListedFile[] {
  return entriesOf(path)
    .filter(entry => !OWN.has(entry.name))
    .sort((a, b) => Number(b.isDirectory()) - Number(a.isDirectory()) || a.name.localeCompare(b.name))
    .slice(0, MOST)
    .map(entry => ({
      name: entry.name,
      isDir: entry.isDirectory(),
      size: entry.isFile() ? fileSize(join(path, entry.name)) : 0,
    }))
}

type ProjectTree = { roots: ({ label: string; path: string } & FolderTree)[] }

/** A bounded listing of a project's folder; empty for a folder that is no project. */
export function projectTree(path: string): ProjectTree {
  const known = projectsNow().projects.some(record => record.path === path)
  return { roots: known ? [{ label: basename(path), path, ...buildTree(path) }] : [] }
}
