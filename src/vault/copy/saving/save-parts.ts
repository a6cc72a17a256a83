import type { CommitRun } from './commit.ts'
import type { StagedTree } from './staged-tree.ts'

export function filesPerSave(): number {
  throw new Error('not built')
}
export function bytesPerSave(): number {
  throw new Error('not built')
}

/** One save of everything staged, or several when there is very much of it. */
export async function commitMaybeInParts(
  _root: string,
  _message: string,
  _stageOutput: string,
  _timeoutMs: number,
  _progress?: (part: number, of: number) => void,
): Promise<CommitRun & { parts: number }> {
  throw new Error('not built')
}

export function planSaveParts(_tree: StagedTree, _fileLimit: number, _byteLimit?: number): string[][] {
  throw new Error('not built')
}
