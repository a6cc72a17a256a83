/** A folder of staged files, with what lies below it. */
export type StagedTree = {
  total: number
  bytes: number
  files: string[]
  sizes: number[]
  dirs: Map<string, StagedTree>
}

export function treeOf(_paths: Iterable<string>): StagedTree {
  throw new Error('not built')
}

export function addToTree(_tree: StagedTree, _path: string, _size: number): void {
  throw new Error('not built')
}

/** A tree and the reader that fills it from the lines of a streamed status. */
export function stagedTreeReader(_sizeOf: (path: string) => number): {
  tree: StagedTree
  line: (line: string) => void
} {
  throw new Error('not built')
}
