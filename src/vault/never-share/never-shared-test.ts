import type { PathTest } from '../rules/never-share-rules.ts'

/** A project's full never-share test: by name and, for key files, by content. */
export function neverSharedTest(_root: string): PathTest {
  throw new Error('not built')
}

/** The same by name only; no file is opened. */
export function neverSharedByName(_root: string): PathTest {
  throw new Error('not built')
}
