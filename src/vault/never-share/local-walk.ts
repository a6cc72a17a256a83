import type { PathTest } from '../rules/never-share-rules.ts'

/** The project paths of every regular file below a folder of a copy, but those the test keeps out. */
export function walkFiles(_root: string, _sub: string, _skip: PathTest): string[] {
  throw new Error('not built')
}

/** A walk of one folder ("" for the whole project), never-shared files left out, remembered until `forgetWalk`. */
export function localWalk(_root: string): (folder: string) => string[] {
  throw new Error('not built')
}

/** Every file of the copy, read when called. */
export function localFiles(_root: string): () => string[] {
  throw new Error('not built')
}

export function forgetWalk(_root: string): void {
  throw new Error('not built')
}

/** A path spelled as the disk spells it. */
export function realCase(_root: string, _path: string): string {
  throw new Error('not built')
}

export function resetForTests(): void {}
