/** How many files the engine's line after staging counts; nothing when there is no such line. */
export function stagedFileCount(_out: string): number | undefined {
  throw new Error('not built')
}
export function stagedDeletions(_out: string): number {
  throw new Error('not built')
}
export function stagedAdditions(_out: string): number {
  throw new Error('not built')
}
