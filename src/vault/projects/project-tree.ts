import { basename } from 'node:path'
import { buildTree, type FolderTree } from '../../base/folder-tree.ts'
import { projectsNow } from './projects-file.ts'

type ProjectTree = { roots: ({ label: string; path: string } & FolderTree)[] }

/** A bounded listing of a project's folder; empty for a folder that is no project. */
export function projectTree(path: string): ProjectTree {
  const known = projectsNow().projects.some(record => record.path === path)
  return { roots: known ? [{ label: basename(path), path, ...buildTree(path) }] : [] }
}
