import { stagedFileIn, stagedSection } from '../../../engine/copy-status.ts'

/** A folder of staged files, with what lies below it. */
export type StagedTree = {
  /** Files at or below it, and their bytes. */
  total: number
  bytes: number
  /** The names of its own files and their sizes, in one order. */
  files: string[]
  sizes: number[]
  dirs: Map<string, StagedTree>
}

export function treeOf(paths: Iterable<string>): StagedTree {
  const tree = emptyTree()
  for (const path of paths) addToTree(tree, path, 0)
  return tree
}

export function addToTree(tree: StagedTree, path: string, size: number): void {
  const folders = path.split('/')
  const name = folders.pop() as string
  let at = tree
  count(at, size)
  for (const folder of folders) {
    const below = at.dirs.get(folder) ?? emptyTree()
    at.dirs.set(folder, below)
    at = below
    count(at, size)
  }
  at.files.push(name)
  at.sizes.push(size)
}

function count(tree: StagedTree, size: number): void {
  tree.total++
  tree.bytes += size
}

function emptyTree(): StagedTree {
  return { total: 0, bytes: 0, files: [], sizes: [], dirs: new Map() }
}

/** A tree, and the reader that fills it from the lines of the engine's status as they come. */
export function stagedTreeReader(sizeOf: (path: string) => number): {
  tree: StagedTree
  line: (line: string) => void
} {
  const tree = emptyTree()
  const isStaged = stagedSection()
  const line = (text: string) => {
    const path = isStaged(text) ? stagedFileIn(text) : undefined
    if (path !== undefined) addToTree(tree, path, sizeOf(path))
  }
  return { tree, line }
}
