import type { TreeEntry } from '../../base/folder-tree.ts'

export type ProjectTree = { roots: { label: string; path: string; entries: TreeEntry[]; truncated: boolean }[] }

export function projectTree(_path: string): ProjectTree {
  throw new Error('not built')
}
